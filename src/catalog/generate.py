"""Writes the model catalog, catalog.json: python3 generate.py >catalog.json

The program is built with that file and the pages carry a copy of it, so run this after every change of the tables.

This is sample data: the sizes, digests, revisions, error rates and speeds are made up, by the rules below. They are
plausible beside each other, which is what ranking and recommending need, and nothing more.
"""
import hashlib
import json
import math
import sys

ENGINE = "0.6.0"  # the version of the speech engine that the catalog is for
ORGANISATION = "sorvek"

METHODOLOGY = {
    "dictationSeconds": 30,
    "speedTradeErrorShare": 0.2,
    "errorOffsetPercent": 3,
    "instantWaitSeconds": 1.5,
    "worstLanguageWeight": 0.5,
    "streamingErrorDiscount": 0.05,
    "overallMaxWaitSeconds": 5,
    "maxLanguageErrorPercent": 20,
    "noteMinErrorPercent": 15,
    "experimentalMaxErrorPercent": 30,
    "fastCpuMaxWaitSeconds": 4,
    "accurateMaxWaitSeconds": 10,
}
BENCHMARKS = {
    "quant": "Q8_0",
    "accuracy": {"dataset": "fleurs", "split": "test"},
    "speed": {
        "accelerated": {"machine": "ryzen-4750u", "backend": "vulkan"},
        "cpu": {"machine": "ryzen-4750u", "backend": "cpu"},
    },
}
DETECTOR = "lang-id-voxlingua107-ecapa"
ENGLISH_PICKS = {
    "best": "parakeet-unified-en-0.6b",
    "fast": "parakeet-unified-en-0.6b",
    "accurate": "Qwen3-ASR-1.7B",
}

# Bits that a weight takes in each kind of file.
QUANTISATIONS = {"BF16": 16, "F16": 16, "F32": 32, "Q4_K_M": 4.85, "Q5_K_M": 5.7, "Q6_K": 6.57, "Q8_0": 8.5}
K_QUANTISATIONS = ["Q4_K_M", "Q5_K_M", "Q6_K"]

WHISPER = """en zh de es ru ko fr ja pt tr pl ca nl ar sv it id hi fi vi he uk el ms cs ro da hu ta no th ur hr bg lt la
    mi ml cy sk te fa lv bn sr az sl kn et mk br eu is hy ne mn bs kk sq sw gl mr pa si km sn yo so af oc ka be tg sd gu
    am yi lo uz fo ht ps tk nn mt sa lb my bo tl mg as tt haw ln ha ba jw su yue"""
EUROPEAN = "en de es fr it pt nl pl ru uk cs sk sl hr bg ro hu el da sv fi et lv lt mt"
COHERE = "en fr de it es pt el nl pl zh ja ko vi ar"
QWEN = "en zh yue ar de fr es pt id it ko ru th vi ja tr hi ms nl sv da fi pl cs fil fa hu el ro mk"
FUN = "en zh yue ja ko vi id th ms fil ar hi bg hr cs da nl et fi el hu lv lt mt pl pt ro sk sl sv ga"
STREAMING = """en-US en-GB es-ES es-US fr-FR fr-CA it-IT pt-BR pt-PT nl-NL de-DE tr-TR ru-RU ar-AR hi-IN ja-JP ko-KR
    vi-VN uk-UA zh-CN pl-PL sv-SE cs-CZ nb-NO da-DK bg-BG fi-FI hr-HR sk-SK hu-HU ro-RO et-EE el-GR lt-LT lv-LV sl-SI
    he-IL"""
FOUR = "en de es fr"
GRANITE = "en fr de es pt ja"
VOXTRAL = "en es fr pt hi de nl it"
REALTIME = "en zh hi es ar fr pt ru de ja ko it nl"
# The language detector names its languages in its own way.
DETECTABLE = """ab af am ar as az ba be bg bn bo br bs ca ceb cs cy da de el en eo es et eu fa fi fo fr gl gn gu gv ha
    haw hi hr ht hu hy ia id is it iw ja jw ka kk km kn ko la lb ln lo lt lv mg mi mk ml mn mr ms mt my ne nl nn no oc
    pa pl ps pt ro ru sa sco sd si sk sl sn so sq sr su sv sw ta te tg th tk tl tr tt uk ur uz vi war yi yo zh"""

# How many errors a model makes in a language for each one that it makes in English. Languages without a value have no
# results, and no model is recommended for them.
DIFFICULTY = """
    en:1 es:0.75 it:0.7 pt:1 de:1.1 ca:1.3 ko:1.3 ja:1.35 fr:1.4 ru:1.4 pl:1.5 nl:1.5 id:1.6 uk:1.7 tr:1.8 zh:1.8
    ms:1.9 sv:2 gl:2 nb:2.1 fi:2.1 vi:2.2 yue:2.3 th:2.3 cs:2.4 ro:2.4 sk:2.5 ar:2.5 da:2.7 bg:2.8 el:2.9 hr:2.9 bs:3
    fil:3.1 hu:3.2 mk:3.4 hi:3.5 sr:3.7 ta:3.8 sl:3.9 he:4 et:4.2 lv:4.3 fa:4.4 lt:4.8 ur:5 az:5.2 kn:6 cy:6.2 is:6.5
    kk:6.6 be:7 af:7.2 hy:7.5 te:7.8 mr:8 mi:8.2 sw:8.4 ml:8.8 bn:9 gu:9.2 ne:9.4 pa:9.6 oc:10 mt:10.5 lb:11 jv:11.5
    ka:12 tg:13 uz:14 ps:15 ga:15 km:16 lo:17 mn:18 yo:19 my:20 am:21 sd:21 ln:22 so:22 ha:23 sn:24"""
DIFFICULTY = {code: float(share) for code, share in (item.split(":") for item in DIFFICULTY.split())}

# What the models of a family share. "speed" is how much faster than speech a model with a million parameters would be,
# with a graphics chip and without one; "window" is how many seconds of audio one run takes, where there is a limit;
# "detects" is whether the model tells languages apart by itself.
FAMILIES = {
    "canary": dict(license="cc-by-4.0", engine="0.2.4", speed=(14000, 6000), window=40, translates="pairs"),
    "canary_qwen": dict(license="cc-by-4.0", engine="0.5.0", speed=(8000, 2300), window=40),
    "cohere_asr": dict(license="apache-2.0", engine="0.3.0", speed=(20000, 5000), window=35),
    "cohere_v2": dict(license="apache-2.0", engine="0.6.0", speed=(21000, 5200), window=35),
    "ecapa_tdnn": dict(license="apache-2.0", engine="0.4.0", window=30, long="hard-cap"),
    "funasr_nano": dict(license="apache-2.0", engine="0.4.0", speed=(9000, 3500), window=60, detects=True),
    "gigaam": dict(license="mit", engine="0.2.4", speed=(18000, 10000), window=25, stamps="word"),
    "granite_speech": dict(license="apache-2.0", engine="0.4.1", speed=(7500, 2100), window=300, translates="pairs"),
    "granite_speech5_ctc": dict(license="apache-2.0", engine="0.6.0", speed=(19000, 10500), window=300, detects=True),
    "granite_speech_nar": dict(license="apache-2.0", engine="0.5.0", speed=(16000, 4600), window=300),
    "medasr": dict(license="other", engine="0.4.0", speed=(15000, 9000), window=30),
    "moonshine": dict(license="mit", engine="0.2.4", speed=(3000, 2200), window=30),
    "moonshine_streaming": dict(license="mit", engine="0.3.0", speed=(4000, 2800), streams=True),
    "moss": dict(license="apache-2.0", engine="0.5.0", speed=(7000, 2000), window=5400, stamps="segment", detects=True),
    "nemotron3_diar": dict(license="cc-by-4.0", engine="0.6.0", long="soft-window"),
    "parakeet": dict(license="cc-by-4.0", engine="0.2.4", speed=(15500, 8500), window=400, stamps="token",
                     detects=True),
    "qwen3_asr": dict(license="apache-2.0", engine="0.3.0", speed=(9300, 3900), window=1200, detects=True),
    "sava": dict(license="bsd-2-clause", engine="0.6.0", long="hard-cap"),
    "sensevoice": dict(license="other", engine="0.3.0", speed=(24000, 14000), window=30, detects=True),
    "silero_vad": dict(license="mit", engine="0.4.0"),
    "smart_turn": dict(license="bsd-2-clause", engine="0.5.0", window=8, long="hard-cap"),
    "sortformer": dict(license="cc-by-4.0", engine="0.4.1", long="soft-window"),
    "voxtral": dict(license="apache-2.0", engine="0.4.1", speed=(12000, 3000), window=2400, detects=True),
    "voxtral_realtime": dict(license="apache-2.0", engine="0.5.0", speed=(16000, 4000), streams=True, detects=True),
    "whisper": dict(license="apache-2.0", engine="0.2.4", speed=(3700, 1350), long="soft-window", stamps="segment",
                    detects=True, translates="english"),
}  # fmt: skip


def model(id, name, family, parameters, languages="en", error=None, about="", **more):
    """One row. `parameters` are millions. `error` is the percentage of wrong words in English; other languages follow
    from it, or from `abroad` where that is given. The speech models that have an `about` are the ones that the program
    puts forward; the others are described by what they can do. Everything else replaces what the family says."""
    return {"id": id, "name": name, "family": family, "parameters": parameters, "languages": languages.split(),
            "error": error, "about": about, "role": "asr"} | FAMILIES[family] | more  # fmt: skip


MODELS = [
    model("cohere-transcribe-2.0", "Cohere Transcribe 2", "cohere_v2", 2100, COHERE, 4.05, abroad=3.2, bf16=True,
          about="Most accurate multilingual model in 14 languages. Best with a GPU"),
    model("cohere-transcribe-2.0-nano", "Cohere Transcribe 2 Nano", "cohere_v2", 456, COHERE, 4.9, abroad=4.1,
          bf16=True, about="Small and quick, and accurate in 14 languages"),
    model("parakeet-unified-en-0.6b", "Parakeet Unified", "parakeet", 618, "en", 3.99, detects=False,
          streams="buffered", performance=(25.28, 13.955),
          about="Fast and accurate English with live text. Runs well without a GPU"),
    model("nemotron-3.5-asr-streaming-0.6b", "Nemotron 3.5 Streaming", "parakeet", 640, STREAMING, 5.2, abroad=4.8,
          engine="0.5.0", streams=True, about="Live text in more than 30 languages"),
    model("canary-180m-flash", "Canary 180M Flash", "canary", 182, FOUR, 5.6,
          about="Very small and fast, for four languages"),
    model("cohere-transcribe-03-2026", "Cohere Transcribe", "cohere_asr", 2060, COHERE, 4.2, abroad=3.6, bf16=True,
          about="Very accurate in 14 languages. Best with a GPU"),
    model("whisper-medium", "Whisper Medium", "whisper", 769, WHISPER, 5.3, abroad=6.5,
          about="A proven model that knows 100 languages"),
    model("Voxtral-Mini-4B-Realtime-2602", "Voxtral Mini Realtime", "voxtral_realtime", 4430, REALTIME, 4.6, bf16=True,
          about="Accurate live text in 13 languages. Needs a strong GPU"),
    model("parakeet-ultra", "Parakeet Ultra", "parakeet", 1100, EUROPEAN, 4.1, engine="0.6.0", bf16=True,
          about="The most accurate Parakeet, for 25 European languages"),
    model("parakeet-tdt-0.6b-v3", "Parakeet V3", "parakeet", 627, EUROPEAN, 4.8,
          about="Fast, for 25 European languages"),
    model("parakeet-tdt-0.6b-v2", "Parakeet V2", "parakeet", 618, "en", 4.5, about="Fast and accurate English"),
    model("Qwen3-ASR-0.6B", "Qwen3 ASR 0.6B", "qwen3_asr", 782, QWEN, 4.7, abroad=5.4, bf16=True,
          about="Good accuracy in 30 languages, strong in Chinese"),
    model("Fun-ASR-MLT-Nano-2512", "Fun ASR Multilingual", "funasr_nano", 815, FUN, 6.1, abroad=5.2, bf16=True,
          about="31 languages, strong in those of Asia"),
    model("canary-1b-v2", "Canary 1B V2", "canary", 978, EUROPEAN, 4.6,
          about="Accurate in 25 European languages, and translates"),
    model("canary-qwen-2.5b", "Canary Qwen 2.5B", "canary_qwen", 2560, "en", 4.0, bf16=True,
          about="Very accurate English. Best with a GPU"),
    model("cohere-transcribe-arabic-07-2026", "Cohere Transcribe Arabic", "cohere_asr", 2060, "ar en", 4.8, abroad=2.8,
          bf16=True, about="The most accurate model for Arabic. Best with a GPU"),
    model("Fun-ASR-Nano-2512", "Fun ASR", "funasr_nano", 815, "zh en ja", 6.4, abroad=3.4, bf16=True,
          about="Accurate Chinese with its dialects, also English and Japanese"),
    model("gigaam-v3-e2e-ctc", "GigaAM V3", "gigaam", 222, "ru", 3.9,
          about="Fast and accurate Russian with punctuation"),
    model("gigaam-v3-e2e-rnnt", "GigaAM V3 RNN-T", "gigaam", 225, "ru", 3.6,
          about="Russian with punctuation, a little more accurate"),
    model("granite-speech-5.0-470m-turboctc", "Granite Speech 5 Turbo", "granite_speech5_ctc", 470, GRANITE, 4.9,
          bf16=True, about="Very fast, for six languages"),
    model("granite-speech-4.1-2b", "Granite Speech 4.1", "granite_speech", 2110, GRANITE, 4.3, bf16=True,
          about="Accurate in six languages, and translates. Best with a GPU"),
    model("medasr", "MedASR", "medasr", 105, "en", 7.4, bf16=True, about="English for medical dictation"),
    model("parakeet-tdt_ctc-110m", "Parakeet 110M", "parakeet", 114, "en", 6.2, about="Tiny and very fast English"),
    model("multitalker-parakeet-streaming-0.6b-v1", "Parakeet Multitalker", "parakeet", 640, "en", 5.7, engine="0.5.0",
          streams=True, speakers=4, about="English with several people speaking"),
    model("Qwen3-ASR-1.7B", "Qwen3 ASR 1.7B", "qwen3_asr", 2030, QWEN, 3.4, abroad=4.2, performance=(4.6, 1.9),
          bf16=True, about="Most accurate English, and 29 other languages. Best with a GPU"),
    model("SenseVoiceSmall", "SenseVoice", "sensevoice", 234, "zh yue en ja ko", 8.1, abroad=4.6,
          about="Extremely fast, for Chinese, Cantonese, English, Japanese and Korean"),
    model("Voxtral-Mini-3B-2507", "Voxtral Mini 3B", "voxtral", 4680, VOXTRAL, 4.4, bf16=True,
          about="Accurate in eight languages. Needs a strong GPU"),
    model("whisper-small", "Whisper Small", "whisper", 244, WHISPER, 6.6, abroad=10.5,
          about="Small, and knows 100 languages"),
    model("whisper-large-v3-turbo", "Whisper Large V3 Turbo", "whisper", 809, WHISPER, 4.6, abroad=4.9,
          translates=None, engine="0.4.1", speed=(5600, 1600), previous=1, full=False,
          about="Nearly as accurate as Whisper Large, and faster"),
    model("Breeze-ASR-25", "Breeze ASR", "whisper", 1543, "zh en", 5.1, abroad=3.9, translates=None,
          about="Taiwanese Mandarin, also mixed with English"),
    model("whisper-large-v3", "Whisper Large V3", "whisper", 1543, WHISPER, 4.2, abroad=4.3, translates="english",
          previous=3, about="The most accurate model for many of its 100 languages. Best with a GPU"),
    model("canary-1b", "Canary 1B", "canary", 1020, FOUR, 4.7, license="cc-by-nc-4.0"),
    model("canary-1b-flash", "Canary 1B Flash", "canary", 883, FOUR, 4.5),
    model("diar_streaming_sortformer_4spk-v2.1", "Sortformer", "sortformer", 117, role="diarize", streams=True,
          speakers=4, about="Tells up to four speakers apart"),
    model("gigaam-multilingual-v2-e2e-rnnt", "GigaAM Multilingual V2", "gigaam", 232, "ru kk ky uz en", 9.5,
          abroad=4.4, engine="0.5.0"),
    model("gigaam-v3-ctc", "GigaAM V3 CTC", "gigaam", 222, "ru", 4.2),
    model("gigaam-v3-rnnt", "GigaAM V3 plain RNN-T", "gigaam", 225, "ru", 3.8),
    model("gigaam-v4-e2e-rnnt", "GigaAM V4", "gigaam", 240, "ru", 3.3, engine="0.6.0"),
    model("granite-4.0-1b-speech", "Granite Speech 4.0 1B", "granite_speech", 1640, GRANITE, 4.9, bf16=True),
    model("granite-speech-4.1-2b-nar", "Granite Speech 4.1 NAR", "granite_speech_nar", 2110, GRANITE, 4.6, bf16=True),
    model("granite-speech-4.1-2b-plus", "Granite Speech 4.1 Plus", "granite_speech", 2110, GRANITE, 4.4, bf16=True,
          speakers=None),
    model("granite-speech-5.0-470m-turboctc-nc", "Granite Speech 5 Turbo NC", "granite_speech5_ctc", 470, GRANITE, 4.7,
          bf16=True, license="cc-by-nc-sa-4.0"),
    model(DETECTOR, "Language Detector", "ecapa_tdnn", 22.6, DETECTABLE, role="langid", quant="F16",
          sizes={"F16": 45_300_000}, about="Tells 107 spoken languages apart"),
    model("moonshine-base", "Moonshine Base", "moonshine", 61.5, "en", 8.3),
    model("moonshine-base-ar", "Moonshine Base Arabic", "moonshine", 61.5, "ar", 7.6, license="other"),
    model("moonshine-base-ja", "Moonshine Base Japanese", "moonshine", 61.5, "ja", 9.1, license="other"),
    model("moonshine-base-ko", "Moonshine Base Korean", "moonshine", 61.5, "ko", 8.8, license="other"),
    model("moonshine-base-uk", "Moonshine Base Ukrainian", "moonshine", 61.5, "uk", 9.3, license="other"),
    model("moonshine-base-vi", "Moonshine Base Vietnamese", "moonshine", 61.5, "vi", 7.2, license="other"),
    model("moonshine-base-zh", "Moonshine Base Chinese", "moonshine", 61.5, "zh", 8.9, license="other"),
    model("moonshine-streaming-medium", "Moonshine Streaming Medium", "moonshine_streaming", 245, "en", 6.0),
    model("moonshine-streaming-small", "Moonshine Streaming Small", "moonshine_streaming", 123, "en", 7.1),
    model("moonshine-streaming-tiny", "Moonshine Streaming Tiny", "moonshine_streaming", 34, "en", 10.2),
    model("moonshine-tiny", "Moonshine Tiny", "moonshine", 27.1, "en", 10.9),
    model("moonshine-tiny-ar", "Moonshine Tiny Arabic", "moonshine", 27.1, "ar", 10.4, license="other"),
    model("moonshine-tiny-ja", "Moonshine Tiny Japanese", "moonshine", 27.1, "ja", 12.6, license="other"),
    model("moonshine-tiny-ko", "Moonshine Tiny Korean", "moonshine", 27.1, "ko", 11.8, license="other"),
    model("moonshine-tiny-uk", "Moonshine Tiny Ukrainian", "moonshine", 27.1, "uk", 12.2, license="other"),
    model("moonshine-tiny-vi", "Moonshine Tiny Vietnamese", "moonshine", 27.1, "vi", 9.7, license="other"),
    model("moonshine-tiny-zh", "Moonshine Tiny Chinese", "moonshine", 27.1, "zh", 11.9, license="other"),
    model("MOSS-Transcribe-Diarize", "MOSS Transcribe Diarize", "moss", 920, "zh en", 6.8, abroad=4.9, bf16=True,
          speakers=8),
    model("Nemotron-3-Diarization", "Nemotron 3 Diarization", "nemotron3_diar", 128, role="diarize", streams=True,
          speakers=8, about="Tells up to eight speakers apart"),
    model("nemotron-labs-unified-asr-0.6b", "Nemotron Labs Unified", "parakeet", 618, "en", 4.4, engine="0.6.0",
          streams=True),
    model("nemotron-speech-streaming-en-0.6b", "Nemotron Speech Streaming", "parakeet", 618, "en", 4.9, engine="0.4.0",
          streams=True),
    model("orukeet", "Orukeet", "parakeet", 627, "uk ru", 4.6, license="cc-by-sa-4.0"),
    model("parakeet-ctc-0.6b", "Parakeet CTC 0.6B", "parakeet", 609, "en", 5.4),
    model("parakeet-ctc-1.1b", "Parakeet CTC 1.1B", "parakeet", 1063, "en", 5.1),
    model("parakeet-primeline", "Parakeet Primeline", "parakeet", 627, "de en", 5.6, abroad=3.1),
    model("parakeet-rnnt-0.6b", "Parakeet RNN-T 0.6B", "parakeet", 618, "en", 5.2),
    model("parakeet-rnnt-1.1b", "Parakeet RNN-T 1.1B", "parakeet", 1070, "en", 4.9),
    model("parakeet-tdt_ctc-1.1b", "Parakeet TDT-CTC 1.1B", "parakeet", 1075, "en", 4.9),
    model("parakeet-tdt-1.1b", "Parakeet TDT 1.1B", "parakeet", 1070, "en", 4.8),
    model("sava", "Sava", "sava", 9.6, "", role="turn", about="Hears from the voice when a speaker has finished"),
    model("silero-vad-v6.2", "Silero VAD", "silero_vad", 0.31, "", role="vad", quant="F32",
          about="Tells speech from silence and noise"),
    model("smart-turn-v3.2", "Smart Turn", "smart_turn", 8,
          "en es fr de it pt nl pl ru uk tr ar hi zh ja ko vi id da fi no bn mr", role="turn",
          about="Knows when a speaker has finished"),
    model("Voxtral-Small-24B-2507", "Voxtral Small 24B", "voxtral", 24300, VOXTRAL, 3.7, speed=None, bf16=True),
    model("whisper-base", "Whisper Base", "whisper", 74, WHISPER.removesuffix(" yue"), 9.4, abroad=17),
    model("whisper-base.en", "Whisper Base English", "whisper", 74, "en", 8.6, translates=None),
    model("whisper-large", "Whisper Large", "whisper", 1543, WHISPER, 4.9, abroad=5.8),
    model("whisper-large-v2", "Whisper Large V2", "whisper", 1543, WHISPER, 4.6, abroad=5.2),
    model("whisper-medium.en", "Whisper Medium English", "whisper", 769, "en", 5, translates=None),
    model("whisper-small.en", "Whisper Small English", "whisper", 244, "en", 6.2, translates=None),
    model("whisper-tiny", "Whisper Tiny", "whisper", 39, WHISPER, 12.6, abroad=26),
    model("whisper-tiny.en", "Whisper Tiny English", "whisper", 39, "en", 11, translates=None),
]  # fmt: skip


def canonical(code):
    language = code.split("-")[0]
    return {"no": "nb", "tl": "fil", "iw": "he", "jw": "jv"}.get(language, language)


def digest(text, length):
    return hashlib.sha256(text.encode()).hexdigest()[:length]


def spread(text):
    """A factor near 1 that is always the same for the same text, so that no two models are equally good."""
    return 0.94 + int(digest(text, 4), 16) / 0xFFFF * 0.12


def files(row):
    if row["role"] == "vad":
        kinds = ["F32"]
    else:
        kinds = ["F16", "Q8_0"]
        if row.get("full", True) and row["parameters"] < 2000:
            kinds.append("F32")
        if row.get("bf16"):
            kinds.append("BF16")
        if row["role"] == "asr" and not row["family"].startswith("moonshine"):
            kinds += K_QUANTISATIONS
    result = {}
    for kind in sorted(kinds):
        filename = f"{row['id']}-{kind}.gguf"
        # The head with its names and tables comes on top of the weights.
        size = int(row["parameters"] * 1e6 * QUANTISATIONS[kind] / 8) + 32 * int(digest(filename, 4), 16)
        size = row.get("sizes", {}).get(kind, size)
        result[kind] = {"filename": filename, "size": size, "sha256": digest(filename, 64)}
    return result


def streaming(row):
    if not row.get("streams"):
        return None
    if row["streams"] is True:
        return {"mode": None, "presets": []}
    presets = []
    frame = 80
    for chunk, right in [(1, 0), (1, 1), (2, 2), (2, 4), (7, 7), (13, 13)]:
        presets.append({
            "name": f"70-{chunk}-{right}",
            "leftMs": 70 * frame,
            "chunkMs": chunk * frame,
            "rightMs": right * frame,
            "lookaheadMs": (chunk + right) * frame,
            "default": chunk == 13,
        })  # fmt: skip
    return {"mode": row["streams"], "presets": presets}


def translation(row):
    """Whisper translates everything into English, the others between English and their other languages."""
    if row.get("translates") == "english":
        return {"targets": ["en"], "pairs": None}
    if row.get("translates") == "pairs":
        others = [language for language in row["languages"] if language != "en"]
        return {
            "targets": row["languages"],
            "pairs": [["en", other] for other in others] + [[other, "en"] for other in others],
        }
    return None


def entry(row):
    parameters = row["parameters"]
    result = {
        "id": row["id"],
        "name": row["name"],
        "description": row["about"],
        "repository": f"{ORGANISATION}/{row['id'].lower() if row['family'] == 'moss' else row['id']}-gguf",
        "revision": digest(row["id"], 40),
        "previousRevisions": [digest(f"{row['id']} {i}", 40) for i in range(row.get("previous", 0))],
        "license": row["license"],
        "family": row["family"],
        "parameters": f"{parameters / 1000:.1f}B" if parameters >= 1000 else f"{parameters:.0f}M",
        "languages": row["languages"],
        "capabilities": {
            "streaming": bool(row.get("streams")),
            "translate": bool(row.get("translates")),
            "languageDetection": bool(row.get("detects")) and len(row["languages"]) > 1,
            "timestamps": bool(row.get("stamps")),
            "diarize": "speakers" in row,
        },
        "streaming": streaming(row),
        "translation": translation(row),
        "timestampGranularities": [row["stamps"]] if row.get("stamps") else [],
        "maxAudioSeconds": row.get("window"),
        "longFormStrategy": row.get("long", "chunked-unbounded"),
        "quant": row.get("quant", "Q8_0"),
        "role": row["role"],
        "curated": row["role"] == "asr" and row["about"] != "",
        "minEngine": row["engine"],
        "files": files(row),
    }
    if row["family"] in ("silero_vad", "sava"):
        del result["maxAudioSeconds"]  # They hear a stream without an end.
    if "speakers" in row:
        result["maxSpeakers"] = row["speakers"]
    return result


def results(row):
    accuracy = {}
    for language in sorted({canonical(code) for code in row["languages"]} & DIFFICULTY.keys()):
        if language == "en":
            error = row["error"]
        else:
            error = row.get("abroad", row["error"]) * DIFFICULTY[language] * spread(row["id"] + language)
            if error > 60:  # Beyond that nearly every word is wrong anyway.
                error = 60 + (error - 60) / 10
        accuracy[language] = {"error": round(error, 2), "ciLower": round(error * 0.92, 2)}
    speeds = row.get("performance") or [round(speed / row["parameters"], 2) for speed in row["speed"] or []]
    return {"accuracy": accuracy, "performance": dict(zip(["accelerated", "cpu"], speeds))}


def picks(catalog, language):
    """The models that the pages recommend to somebody who speaks one language. Only for languages that some model knows
    well enough. The pages' own rules are the ones that count; these are here to try the numbers above."""
    rules = METHODOLOGY
    candidates = []
    for m in catalog["models"]:
        measured = catalog["results"].get(m["id"], {"accuracy": {}})
        error = measured["accuracy"].get(language, {"error": 100})["error"]
        if not m["curated"] or error >= rules["maxLanguageErrorPercent"]:
            continue
        wait, cpu_wait = (rules["dictationSeconds"] / speed for speed in measured["performance"].values())
        heard = error * (1 - rules["streamingErrorDiscount"]) if m["capabilities"]["streaming"] else error
        speed_weight = math.log(1 / (1 - rules["speedTradeErrorShare"])) / math.log(3)
        score = math.log(heard + rules["errorOffsetPercent"])
        score += speed_weight * math.log(max(wait, rules["instantWaitSeconds"]))
        candidates.append({"id": m["id"], "error": error, "wait": wait, "cpu_wait": cpu_wait, "score": score})

    def lowest(measure, wait, limit):
        quick = [c for c in candidates if c[wait] <= rules[limit]]
        return min(quick, key=lambda c: c[measure])["id"] if quick else None

    return {
        "best": lowest("score", "wait", "overallMaxWaitSeconds"),
        "fast": lowest("error", "cpu_wait", "fastCpuMaxWaitSeconds"),
        "accurate": lowest("error", "wait", "accurateMaxWaitSeconds"),
    }


def check(catalog):
    """What the program and the pages rely on."""
    models = {m["id"]: m for m in catalog["models"]}
    assert len(models) == len(catalog["models"]), "an id is there twice"
    assert models[DETECTOR]["role"] == "langid"
    assert picks(catalog, "en") == ENGLISH_PICKS, picks(catalog, "en")

    version = lambda text: [int(part) for part in text.split(".")]
    for m in catalog["models"]:
        sizes = [file["size"] for file in m["files"].values()]
        assert m["quant"] in m["files"], f"{m['id']}: the file to download is missing"
        assert len(set(sizes)) == len(sizes), f"{m['id']}: files are told apart by their size"
        assert version(m["minEngine"]) <= version(ENGINE), f"{m['id']}: no engine runs it"
        assert not m["curated"] or catalog["results"][m["id"]]["accuracy"], f"{m['id']}: curated, but never recommended"


catalog = {
    "schema": 2,
    "ostrel": ENGINE,
    "methodology": METHODOLOGY,
    "benchmarks": BENCHMARKS,
    "languageDetector": DETECTOR,
    "englishPicks": ENGLISH_PICKS,
    "models": [entry(row) for row in MODELS],
    "results": {row["id"]: results(row) for row in MODELS if row["role"] == "asr"},
}
if __name__ == "__main__":
    check(catalog)
    sys.stdout.reconfigure(encoding="utf-8")
    print(json.dumps(catalog, indent=2, ensure_ascii=False))
