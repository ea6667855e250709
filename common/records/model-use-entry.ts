import type { MemoryFit } from '../models/memory-fit.ts';
import type { ModelUse } from '../models/model-uses.ts';

export interface UseChoice {
  /** What `models.setUse` takes. */
  value: string;
  label: string;
  note?: string;
  fit?: MemoryFit;
}

/** The one step that turns something on. */
export interface SetupAction {
  kind: 'download-model' | 'ai';
  label: string;
  /** A local speech model, or a provider or topic for the agent that sets it up. */
  target: string;
}

/** What one use of models comes down to right now, and what the person can pick for it. */
export interface ModelUseEntry {
  use: ModelUse;
  stored: string;
  kind: 'model' | 'plan' | 'this-pc' | 'off' | 'none';
  accountId?: string;
  modelId?: string;
  name?: string;
  /** This PC can do it by itself. */
  thisPc?: boolean;
  /** The stored choice, when something else runs. */
  gone?: string;
  note?: string;
  action?: SetupAction;
  state: 'ready' | 'setup' | 'off';
  choices: UseChoice[];
}
