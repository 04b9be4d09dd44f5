# cmake --install: the program with its resources beside it, and what the desktop reads of it.

include(GNUInstallDirs)
set(own_libraries ${CMAKE_INSTALL_LIBDIR}/Sonvera)
set(programs Sonvera SonveraSearch SonveraRecordWidget)
if(TARGET SonveraTranscriber)
    list(APPEND programs SonveraTranscriber)
    install(DIRECTORY build/whisper/lib/ DESTINATION ${own_libraries})
endif()
set_target_properties(${programs} PROPERTIES INSTALL_RPATH "$ORIGIN/../${own_libraries}")
set_target_properties(SonveraShared SonveraApplication PROPERTIES INSTALL_RPATH "$ORIGIN")
install(TARGETS ${programs} DESTINATION ${CMAKE_INSTALL_BINDIR})
install(TARGETS SonveraShared SonveraApplication DESTINATION ${own_libraries})
install(DIRECTORY Resources/ DESTINATION share/Sonvera PATTERN Desktop EXCLUDE)
install(CODE "
    execute_process(COMMAND \"${CMAKE_SOURCE_DIR}/Scripts/register-with-desktop\"
        \"\${CMAKE_INSTALL_PREFIX}/${CMAKE_INSTALL_BINDIR}/Sonvera\" \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/share\"
        COMMAND_ERROR_IS_FATAL ANY)")
