// Reads media files with FFmpeg. A module of its own, so that only who decodes files loads it: nothing here uses the
// program's libraries beyond their headers.

#include "src/sound_files/media_module.h"

#include <algorithm>
#include <array>
#include <vector>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

#include <sys/stat.h>
#include <unistd.h>

using namespace sorvek;

namespace {

constexpr int buffer_size = 64 * 1024;

std::string text_of(int error)
{
    std::array<char, AV_ERROR_MAX_STRING_SIZE> text {};
    av_strerror(error, text.data(), text.size());
    return text.data();
}
std::unexpected<Error> fail(std::string const& what, int error)
{
    return std::unexpected(Error { Error::Kind::Malformed, what + ": " + text_of(error) });
}

struct Free {
    void operator()(AVFormatContext* format) const { avformat_close_input(&format); }
    void operator()(AVCodecContext* decoder) const { avcodec_free_context(&decoder); }
    void operator()(AVPacket* packet) const { av_packet_free(&packet); }
    void operator()(AVFrame* frame) const { av_frame_free(&frame); }
    void operator()(AVIOContext* io) const
    {
        av_freep(&io->buffer);
        avio_context_free(&io);
    }
};
template<typename T>
using Owned = std::unique_ptr<T, Free>;

int read_source(void* source, std::uint8_t* buffer, int size)
{
    auto const count = read(static_cast<MediaSource*>(source)->fd, buffer, static_cast<std::size_t>(size));
    return count < 0 ? AVERROR(errno) : count == 0 ? AVERROR_EOF : static_cast<int>(count);
}

std::int64_t seek_source(void* source, std::int64_t offset, int whence)
{
    auto const fd = static_cast<MediaSource*>(source)->fd;
    if (whence == AVSEEK_SIZE) {
        struct stat file;
        return fstat(fd, &file) == 0 ? file.st_size : AVERROR(errno);
    }
    auto const place = lseek(fd, offset, whence & ~AVSEEK_FORCE);
    return place < 0 ? AVERROR(errno) : place;
}

// `zero` is the value of silence, `full` the distance to full level.
template<typename T>
void interleave(AVFrame const& frame, bool is_planar, float zero, float full, std::vector<float>& samples)
{
    auto const channels = static_cast<std::size_t>(frame.ch_layout.nb_channels);
    auto const frames = static_cast<std::size_t>(frame.nb_samples);
    samples.resize(channels * frames);
    for (std::size_t channel = 0; channel < channels; ++channel) {
        auto const* source = reinterpret_cast<T const*>(frame.extended_data[is_planar ? channel : 0]);
        auto const step = is_planar ? 1 : channels;
        for (std::size_t i = 0; i < frames; ++i)
            samples[i * channels + channel]
                = (static_cast<float>(source[i * step + (is_planar ? 0 : channel)]) - zero) / full;
    }
}

class FfmpegFile : public MediaFile {
public:
    explicit FfmpegFile(MediaSource source)
        : m_source(std::move(source))
    {
    }
    ~FfmpegFile() override { close(m_source.fd); }

    Result<> open()
    {
        m_io.reset(avio_alloc_context(static_cast<unsigned char*>(av_malloc(buffer_size)), buffer_size, 0, &m_source,
            read_source, nullptr, seek_source));
        auto* format = avformat_alloc_context();
        format->pb = m_io.get();
        AVDictionary* options = nullptr;
        // Playlists would name other files, whose sound nobody asked for.
        av_dict_set(&options, "format_whitelist", "wav,aiff,flac,mp3,ogg,mov,matroska,aac", 0);
        av_dict_set(&options, "ignore_editlist", "1", 0);
        auto const opened = avformat_open_input(&format, m_source.name.c_str(), nullptr, &options);
        av_dict_free(&options);
        if (opened < 0) // EINVAL is a format that isn't on the list.
            return fail(
                "Not a supported audio or video file", opened == AVERROR(EINVAL) ? AVERROR_INVALIDDATA : opened);
        m_format.reset(format);

        auto const tracks = std::span { format->streams, format->nb_streams };
        auto const track = std::ranges::find_if(tracks, [](AVStream const* stream) {
            return stream->codecpar->codec_type == AVMEDIA_TYPE_AUDIO && stream->codecpar->codec_id != AV_CODEC_ID_NONE;
        });
        if (track == tracks.end())
            return std::unexpected(Error { Error::Kind::Malformed, "The file has no audio track" });
        m_track = (*track)->index;
        return open_decoder(*(*track)->codecpar);
    }

    Result<std::optional<Block>> next_block() override
    {
        for (;;) {
            auto const received = avcodec_receive_frame(m_decoder.get(), m_frame.get());
            if (received == 0)
                return block();
            if (received == AVERROR_EOF)
                return std::nullopt;
            if (received == AVERROR(EAGAIN)) {
                if (auto const sent = send_packet(); !sent)
                    return std::unexpected(sent.error());
            } else if (!may_skip(received)) {
                return fail(decode_failure, received);
            }
        }
    }

private:
    static constexpr auto decode_failure = "Failed to decode the file";

    Result<> open_decoder(AVCodecParameters const& parameters)
    {
        auto const* codec = parameters.codec_id == AV_CODEC_ID_OPUS ? avcodec_find_decoder_by_name("libopus")
                                                                    : avcodec_find_decoder(parameters.codec_id);
        m_decoder.reset(avcodec_alloc_context3(codec));
        auto status = codec ? avcodec_parameters_to_context(m_decoder.get(), &parameters) : AVERROR_DECODER_NOT_FOUND;
        m_decoder->flags2 |= AV_CODEC_FLAG2_SKIP_MANUAL; // Keeps the silence that encoders add at both ends.
        if (status >= 0)
            status = avcodec_open2(m_decoder.get(), codec, nullptr);
        if (status < 0)
            return fail("The file's audio format is not supported", status);
        return {};
    }

    Result<> send_packet()
    {
        auto const read = av_read_frame(m_format.get(), m_packet.get());
        if (read == AVERROR_EOF) {
            avcodec_send_packet(m_decoder.get(), nullptr);
            return {};
        }
        if (read < 0)
            return fail(decode_failure, read);
        auto const is_ours = m_packet->stream_index == m_track;
        auto const sent = is_ours ? avcodec_send_packet(m_decoder.get(), m_packet.get()) : 0;
        av_packet_unref(m_packet.get());
        if (sent < 0 && !may_skip(sent))
            return fail(decode_failure, sent);
        return {};
    }

    bool may_skip(int error) const
    {
        if (error != AVERROR_INVALIDDATA)
            return false;
        m_source.on_skipped_packet(text_of(error));
        return true;
    }

    Result<std::optional<Block>> block()
    {
        auto const& frame = *m_frame;
        auto const format = static_cast<AVSampleFormat>(frame.format);
        auto const is_planar = av_sample_fmt_is_planar(format) != 0;
        switch (av_get_packed_sample_fmt(format)) {
        case AV_SAMPLE_FMT_U8:
            interleave<std::uint8_t>(frame, is_planar, 0x1p7F, 0x1p7F, m_samples);
            break;
        case AV_SAMPLE_FMT_S16:
            interleave<std::int16_t>(frame, is_planar, 0, 0x1p15F, m_samples);
            break;
        case AV_SAMPLE_FMT_S32:
            interleave<std::int32_t>(frame, is_planar, 0, 0x1p31F, m_samples);
            break;
        case AV_SAMPLE_FMT_S64:
            interleave<std::int64_t>(frame, is_planar, 0, 0x1p63F, m_samples);
            break;
        case AV_SAMPLE_FMT_FLT:
            interleave<float>(frame, is_planar, 0, 1, m_samples);
            break;
        case AV_SAMPLE_FMT_DBL:
            interleave<double>(frame, is_planar, 0, 1, m_samples);
            break;
        default:
            return fail(decode_failure, AVERROR_PATCHWELCOME);
        }
        return Block { static_cast<std::uint32_t>(frame.sample_rate),
            static_cast<std::size_t>(frame.ch_layout.nb_channels), m_samples };
    }

    MediaSource m_source;
    Owned<AVIOContext> m_io;
    Owned<AVFormatContext> m_format;
    Owned<AVCodecContext> m_decoder;
    Owned<AVPacket> m_packet { av_packet_alloc() };
    Owned<AVFrame> m_frame { av_frame_alloc() };
    std::vector<float> m_samples;
    int m_track = 0;
};

}

void sorvek_open_media_file(MediaSource source, Result<std::unique_ptr<MediaFile>>& result)
{
    av_log_set_level(AV_LOG_QUIET); // What matters comes back as an error.
    auto file = std::make_unique<FfmpegFile>(std::move(source));
    if (auto const opened = file->open(); !opened)
        result = std::unexpected(opened.error());
    else
        result = std::move(file);
}
