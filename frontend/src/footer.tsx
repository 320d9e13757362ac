import { useEffect, useState } from "react";
import { invoke } from "./bridge";
import { ModelSelector } from "./models/model_selector";
import { NoticeSummaryButton } from "./notices/notice_panel";
import { JobStatusButton, UpdateChecker } from "./updates/update_checker";

/** The bar below every section. */
export function Footer() {
  return (
    <footer className="flex items-center justify-between border-t border-line px-4 py-3 text-xs text-ink-2">
      <div className="flex min-w-0 items-center gap-4">
        <ModelSelector />
        <JobStatusButton />
      </div>
      <div className="flex items-center gap-2">
        <UpdateChecker />
        <span>•</span>
        <Version />
        <NoticeSummaryButton />
      </div>
    </footer>
  );
}

function Version() {
  const [version, setVersion] = useState<string>();
  useEffect(() => {
    invoke<string>("app|version").then(setVersion, (error) => console.error("Failed to get app version:", error));
  }, []);
  return version && <span className="select-text">v{version}</span>;
}
