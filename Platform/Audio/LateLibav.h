#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavfilter/avfilter.h>
#include <libavfilter/buffersink.h>
#include <libavfilter/buffersrc.h>
#include <libavformat/avformat.h>
#include <libavutil/opt.h>
#include <libswresample/swresample.h>
}

// libav brings about a hundred other libraries, and would double the time until the program's first line. So
// nothing is linked with it: each of its functions that is used stands below, and is looked up with its first
// call. For the files of this folder only.

/// Any thread. The first call takes a moment.
void *libavFunction(const char *name);
void *libavFilterFunction(const char *name);

#define LATE_FUNCTION(find, name)                                                                            \
    ([] {                                                                                                    \
        static const auto function = reinterpret_cast<decltype(&name)>(find(#name));                         \
        return function;                                                                                     \
    }())

#define av_buffersink_get_frame LATE_FUNCTION(libavFilterFunction, av_buffersink_get_frame)
#define av_buffersrc_add_frame LATE_FUNCTION(libavFilterFunction, av_buffersrc_add_frame)
#define av_channel_layout_copy LATE_FUNCTION(libavFunction, av_channel_layout_copy)
#define av_channel_layout_default LATE_FUNCTION(libavFunction, av_channel_layout_default)
#define av_channel_layout_uninit LATE_FUNCTION(libavFunction, av_channel_layout_uninit)
#define av_dict_free LATE_FUNCTION(libavFunction, av_dict_free)
#define av_dict_set LATE_FUNCTION(libavFunction, av_dict_set)
#define av_find_input_format LATE_FUNCTION(libavFunction, av_find_input_format)
#define av_frame_alloc LATE_FUNCTION(libavFunction, av_frame_alloc)
#define av_frame_free LATE_FUNCTION(libavFunction, av_frame_free)
#define av_frame_get_buffer LATE_FUNCTION(libavFunction, av_frame_get_buffer)
#define av_frame_unref LATE_FUNCTION(libavFunction, av_frame_unref)
#define av_freep LATE_FUNCTION(libavFunction, av_freep)
#define av_get_exact_bits_per_sample LATE_FUNCTION(libavFunction, av_get_exact_bits_per_sample)
#define av_get_packed_sample_fmt LATE_FUNCTION(libavFunction, av_get_packed_sample_fmt)
#define av_log_set_level LATE_FUNCTION(libavFunction, av_log_set_level)
#define av_malloc LATE_FUNCTION(libavFunction, av_malloc)
#define av_mallocz LATE_FUNCTION(libavFunction, av_mallocz)
#define av_max_alloc LATE_FUNCTION(libavFunction, av_max_alloc)
#define av_new_packet LATE_FUNCTION(libavFunction, av_new_packet)
#define av_opt_set LATE_FUNCTION(libavFunction, av_opt_set)
#define av_opt_set_double LATE_FUNCTION(libavFunction, av_opt_set_double)
#define av_packet_alloc LATE_FUNCTION(libavFunction, av_packet_alloc)
#define av_packet_free LATE_FUNCTION(libavFunction, av_packet_free)
#define av_packet_get_side_data LATE_FUNCTION(libavFunction, av_packet_get_side_data)
#define av_packet_unref LATE_FUNCTION(libavFunction, av_packet_unref)
#define av_read_frame LATE_FUNCTION(libavFunction, av_read_frame)
#define av_rescale_q LATE_FUNCTION(libavFunction, av_rescale_q)
#define av_sample_fmt_is_planar LATE_FUNCTION(libavFunction, av_sample_fmt_is_planar)
#define av_strdup LATE_FUNCTION(libavFunction, av_strdup)
#define av_strerror LATE_FUNCTION(libavFunction, av_strerror)
#define avcodec_alloc_context3 LATE_FUNCTION(libavFunction, avcodec_alloc_context3)
#define avcodec_find_decoder LATE_FUNCTION(libavFunction, avcodec_find_decoder)
#define avcodec_find_encoder LATE_FUNCTION(libavFunction, avcodec_find_encoder)
#define avcodec_flush_buffers LATE_FUNCTION(libavFunction, avcodec_flush_buffers)
#define avcodec_free_context LATE_FUNCTION(libavFunction, avcodec_free_context)
#define avcodec_open2 LATE_FUNCTION(libavFunction, avcodec_open2)
#define avcodec_parameters_alloc LATE_FUNCTION(libavFunction, avcodec_parameters_alloc)
#define avcodec_parameters_copy LATE_FUNCTION(libavFunction, avcodec_parameters_copy)
#define avcodec_parameters_free LATE_FUNCTION(libavFunction, avcodec_parameters_free)
#define avcodec_parameters_to_context LATE_FUNCTION(libavFunction, avcodec_parameters_to_context)
#define avcodec_receive_frame LATE_FUNCTION(libavFunction, avcodec_receive_frame)
#define avcodec_receive_packet LATE_FUNCTION(libavFunction, avcodec_receive_packet)
#define avcodec_send_frame LATE_FUNCTION(libavFunction, avcodec_send_frame)
#define avcodec_send_packet LATE_FUNCTION(libavFunction, avcodec_send_packet)
#define avfilter_get_by_name LATE_FUNCTION(libavFilterFunction, avfilter_get_by_name)
#define avfilter_graph_alloc LATE_FUNCTION(libavFilterFunction, avfilter_graph_alloc)
#define avfilter_graph_alloc_filter LATE_FUNCTION(libavFilterFunction, avfilter_graph_alloc_filter)
#define avfilter_graph_config LATE_FUNCTION(libavFilterFunction, avfilter_graph_config)
#define avfilter_graph_create_filter LATE_FUNCTION(libavFilterFunction, avfilter_graph_create_filter)
#define avfilter_graph_free LATE_FUNCTION(libavFilterFunction, avfilter_graph_free)
#define avfilter_init_str LATE_FUNCTION(libavFilterFunction, avfilter_init_str)
#define avfilter_link LATE_FUNCTION(libavFilterFunction, avfilter_link)
#define avformat_alloc_context LATE_FUNCTION(libavFunction, avformat_alloc_context)
#define avformat_close_input LATE_FUNCTION(libavFunction, avformat_close_input)
#define avformat_find_stream_info LATE_FUNCTION(libavFunction, avformat_find_stream_info)
#define avformat_index_get_entries_count LATE_FUNCTION(libavFunction, avformat_index_get_entries_count)
#define avformat_index_get_entry LATE_FUNCTION(libavFunction, avformat_index_get_entry)
#define avformat_open_input LATE_FUNCTION(libavFunction, avformat_open_input)
#define avio_alloc_context LATE_FUNCTION(libavFunction, avio_alloc_context)
#define avio_context_free LATE_FUNCTION(libavFunction, avio_context_free)
#define swr_alloc_set_opts2 LATE_FUNCTION(libavFunction, swr_alloc_set_opts2)
#define swr_convert LATE_FUNCTION(libavFunction, swr_convert)
#define swr_free LATE_FUNCTION(libavFunction, swr_free)
#define swr_get_out_samples LATE_FUNCTION(libavFunction, swr_get_out_samples)
#define swr_init LATE_FUNCTION(libavFunction, swr_init)
