import { useEffect, useLayoutEffect, useState } from "react";
import { useModels } from "../models/store";
import { getSettings } from "../settings/store";
import { ModelStep } from "./model_step";
import { chooseModel, useOfferedModels } from "./models";
import { beginOnboarding, resetOnboarding, setOnboarding, useOnboarding } from "./state";

interface ReplaceModelScreenProps {
  onBack: () => void;
  onComplete: () => void;
}

/** Another model in place of one that the program no longer reads. Ends once the chosen one is in use. */
export default function ReplaceModelScreen({ onBack, onComplete }: ReplaceModelScreenProps) {
  const [hasBegun, setHasBegun] = useState(false);
  const { languages, downloadId } = useOnboarding();
  const models = useOfferedModels(languages);
  useLayoutEffect(() => {
    beginOnboarding(false);
    const { spoken_languages: spoken } = getSettings();
    setOnboarding({ ...(spoken.length > 0 && { languages: spoken }), modelId: null, extraModelId: null, downloadId: null });
    setHasBegun(true);
  }, []);

  const chosen = models.offers.find(({ id }) => id === downloadId);
  const isInUse = useModels(({ currentModel, switching }) => switching.length === 0 && currentModel === chosen?.programId);
  useEffect(() => {
    if (!hasBegun || !isInUse) return;
    onComplete();
    resetOnboarding();
  }, [hasBegun, isInUse]);

  return hasBegun && <ModelStep models={models} onBack={onBack} onChoose={(id) => chooseModel(id, models.offers)} />;
}
