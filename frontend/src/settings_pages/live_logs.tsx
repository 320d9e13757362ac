import { memo, useEffect, useLayoutEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { events } from "../bindings";
import { Button } from "../controls/button";
import { SettingRow } from "../controls/rows";

interface Line {
  id: number;
  level: number;
  time: string;
  message: string;
}

const maxLines = 1000;
const showEvery_ms = 250;
/** The view follows new lines while fewer pixels than these remain below it. */
const bottom_px = 24;

const levels: Record<number, { tag: string; tagClass: string; messageClass?: string }> = {
  1: { tag: "TRACE", tagClass: "text-ink-3", messageClass: "text-ink-3" },
  2: { tag: "DEBUG", tagClass: "text-ink-2" },
  3: { tag: "INFO", tagClass: "text-moss" },
  4: { tag: "WARN", tagClass: "text-warning", messageClass: "text-warning" },
  5: { tag: "ERROR", tagClass: "text-error", messageClass: "text-error" },
};
const levelOf = (line: Line) => levels[line.level] ?? { tag: "LOG", tagClass: "text-ink-3" };
const asText = (line: Line) => `${line.time} ${levelOf(line).tag} ${line.message}`;

/** The program's log lines since the row appeared. They come in bursts, and are drawn together. */
function useLogLines(isPaused: boolean) {
  const [lines, setLines] = useState<Line[]>([]);
  const arrived = useRef<Line[]>([]);
  useEffect(() => {
    let nextId = 0;
    return events.log.listen(({ payload }) => {
      arrived.current.push({ id: nextId++, time: new Date().toLocaleTimeString("en-GB"), ...payload });
      if (arrived.current.length > maxLines) arrived.current.shift();
    });
  }, []);
  useEffect(() => {
    if (isPaused) return;
    const timer = setInterval(() => {
      const added = arrived.current.splice(0);
      if (added.length > 0) setLines((shown) => [...shown, ...added].slice(-maxLines));
    }, showEvery_ms);
    return () => clearInterval(timer);
  }, [isPaused]);
  const clear = () => {
    arrived.current = [];
    setLines([]);
  };
  return { lines, clear };
}

export function LiveLogsRow() {
  const { t } = useTranslation();
  const [isPaused, setIsPaused] = useState(false);
  const [isCopied, setIsCopied] = useState(false);
  const { lines, clear } = useLogLines(isPaused);
  const view = useRef<HTMLDivElement>(null);
  const follows = useRef(true);

  useLayoutEffect(() => {
    if (follows.current) view.current!.scrollTop = view.current!.scrollHeight;
  }, [lines]);
  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setIsCopied(false), 1500);
    return () => clearTimeout(timer);
  }, [isCopied]);

  const copy = async () => {
    try {
      await navigator.clipboard.writeText(lines.map(asText).join("\n"));
      setIsCopied(true);
    } catch (error) {
      console.error("Failed to copy logs:", error);
    }
  };
  const title = t("settings.debug.liveLogs.title");
  return (
    <SettingRow title={title} description={t("settings.debug.liveLogs.description")} layout="stacked">
      <div className="mb-2 flex flex-wrap items-center gap-2 text-xs">
        <span className={`size-2 rounded-full ${isPaused ? "bg-ink-3" : "animate-pulse bg-moss"}`} />
        <span className="me-auto">
          {t(`settings.debug.liveLogs.${isPaused ? "paused" : "live"}`)} ·{" "}
          {t("settings.debug.liveLogs.lineCount", { count: lines.length })}
        </span>
        <Button variant="secondary" size="sm" onClick={() => setIsPaused(!isPaused)}>
          {t(`settings.debug.liveLogs.${isPaused ? "resume" : "pause"}`)}
        </Button>
        <Button variant="secondary" size="sm" disabled={lines.length === 0} onClick={() => void copy()}>
          {isCopied ? t("settings.debug.liveLogs.copied") : t("common.copy")}
        </Button>
        <Button
          variant="secondary"
          size="sm"
          disabled={lines.length === 0}
          onClick={() => {
            clear();
            follows.current = true;
          }}
        >
          {t("common.clear")}
        </Button>
      </div>
      <div
        ref={view}
        tabIndex={0}
        role="region"
        aria-label={title}
        onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
          follows.current = scrollHeight - scrollTop - clientHeight < bottom_px;
        }}
        className="h-72 select-text overflow-y-auto rounded-lg bg-log-surface p-2 font-mono text-tag leading-4"
      >
        {lines.length === 0 && <p className="text-ink-3">{t("settings.debug.liveLogs.empty")}</p>}
        {lines.map((line) => (
          <LogLine key={line.id} line={line} />
        ))}
      </div>
    </SettingRow>
  );
}

const LogLine = memo(function LogLine({ line }: { line: Line }) {
  const { tag, tagClass, messageClass } = levelOf(line);
  return (
    <div className="flex gap-2">
      <span className="shrink-0 text-ink-3">{line.time}</span>
      <span className={`w-14 shrink-0 ${tagClass}`}>{tag}</span>
      <span className={`min-w-0 flex-1 whitespace-pre-wrap break-words ${messageClass ?? ""}`}>{line.message}</span>
    </div>
  );
});
