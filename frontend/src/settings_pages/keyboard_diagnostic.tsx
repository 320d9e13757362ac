import { useState } from "react";
import { useTranslation } from "react-i18next";
import { commands, type KeyboardDiagnosticReport } from "../bindings";
import type { Result } from "../bridge";
import { Button } from "../controls/button";
import { SettingRow } from "../controls/rows";
import { keyboardVerdict } from "./choices";

/** Listens to the keyboard for ten seconds, and tells whether something keeps the keys from the program. */
export function KeyboardDiagnosticRow() {
  const { t } = useTranslation();
  const text = (name: string, values?: object) => t(`settings.debug.keyboardDiagnostic.${name}`, { ...values });
  const [isRunning, setIsRunning] = useState(false);
  const [outcome, setOutcome] = useState<Result<KeyboardDiagnosticReport>>();
  const run = async () => {
    setOutcome(undefined);
    setIsRunning(true);
    const failed = (error: unknown): Result<KeyboardDiagnosticReport> => ({ status: "error", error: String(error) });
    setOutcome(await commands.runKeyboardDiagnostic(10).catch(failed));
    setIsRunning(false);
  };
  return (
    <div>
      <SettingRow title={text("title")} description={text("description")}>
        <Button variant="secondary" size="sm" disabled={isRunning} onClick={() => void run()}>
          {text("run")}
        </Button>
      </SettingRow>
      <div aria-live="polite" className="px-4 text-sm *:last:pb-3">
        {isRunning && <p className="animate-pulse">{text("running")}</p>}
        {outcome?.status === "error" && <p className="text-error">{text("failed", { error: outcome.error })}</p>}
        {outcome?.status === "ok" && <Report report={outcome.data} text={text} />}
      </div>
    </div>
  );
}

type ReportProps = { report: KeyboardDiagnosticReport; text: (name: string, values?: object) => string };

function Report({ report, text }: ReportProps) {
  const { culprit_name: name, culprit_pid: pid } = report;
  const holder = name === null ? text("holderUnknown") : text("holder", { name, pid: String(pid) });
  const counts = [
    [text("keyDown"), report.key_down],
    [text("keyUp"), report.key_up],
    [text("flagsChanged"), report.flags_changed],
    [text("mouse"), report.mouse],
  ];
  return (
    <>
      <p className="font-mono">
        {text("secureInputLabel")}: {report.secure_input_enabled ? `${text("enabled")} – ${holder}` : text("disabled")}
      </p>
      <p className="font-mono">{counts.map(([label, count]) => `${label}: ${count}`).join(" · ")}</p>
      <p>{text(keyboardVerdict(report))}</p>
    </>
  );
}
