import { ChevronLeft, ChevronRight, Icon, type IconNode, Minus, Pause, Play, Plus, X } from "../icons";
import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { commands, events, type ReaderAction, type ReaderStatus } from "../bindings";

/** The sentence that is read aloud, with the reader's controls. */
export function ReaderCard() {
  const { t } = useTranslation();
  const status = useReaderStatus();
  if (!status) return null;

  const { state, sentence, index, total, speed } = status;
  const button = (action: ReaderAction, icon: IconNode, label: string) => (
    <button className={`sx ${action}`} aria-label={t(label)} title={t(label)} onClick={() => void commands.controlReader(action)}>
      <Icon of={icon} size={12} strokeWidth={2.5} />
    </button>
  );
  return (
    <div className="scard compact creading">
      <p className="rtext" dir="auto">
        {state === "loading" && index === 0 ? t("settings.reader.preparing") : sentence}
      </p>
      <div className="rbar">
        <span className="rcount">{t("settings.reader.position", { index: index + 1, total })}</span>
        <div className="rgroup">
          {button("previous", ChevronLeft, "settings.reader.previous")}
          {state === "paused"
            ? button("toggle", Play, "settings.reader.resume")
            : button("toggle", Pause, "settings.reader.pause")}
          {button("next", ChevronRight, "settings.reader.next")}
        </div>
        <div className="rgroup rend">
          {button("slower", Minus, "settings.reader.slower")}
          <span className="rspeed" dir="ltr">{Number(speed.toFixed(2))}×</span>
          {button("faster", Plus, "settings.reader.faster")}
          {button("stop", X, "settings.reader.stop")}
        </div>
      </div>
    </div>
  );
}

/** A stop leaves the last status, so that the card can fade out with it. */
function useReaderStatus() {
  const [status, setStatus] = useState<ReaderStatus>();
  useEffect(() => {
    const unlisten = events.readerStatus.listen(({ payload }) => {
      if (payload.state !== "stopped") setStatus(payload);
    });
    // An event that comes before the answer is newer than it.
    commands.getReaderStatus().then((answer) => setStatus((heard) => heard ?? answer), () => {});
    return unlisten;
  }, []);
  return status;
}
