import { isPlainObject, trimmed } from '../../../../common/json.ts';
import type { AgentRole } from '../../../../common/org/agent-role.ts';
import type { Services } from '../../../services.ts';
import { cleanPromptText } from '../../texts/clean-prompt-text.ts';

/** What the company last saw of a standard text. */
export interface StoredStandard {
  text: string;
  /** The hash of the new standard that the lead was asked to review. */
  offered?: string;
  /** The older standard that the company's copy is based on, while nobody could be asked. */
  pendingFrom?: string;
}

const namespace = 'prompt-defaults';

/** Older versions stored a prompt text under its bare name. */
export function storedStandard({ kv }: Services, path: string): StoredStandard | undefined {
  const bareName = /^prompts\/(.+)\.md$/.exec(path)?.[1];
  return readStored(kv.get(namespace, path) ?? (bareName && kv.get(namespace, bareName)));
}

export function storeStandard({ kv, clock }: Services, path: string, standard: StoredStandard): void {
  kv.set(namespace, path, standard, clock.now());
}

/** Older versions had one team standard for those who lead and one for everyone else. */
export function storedSplitStandard({ kv }: Services, role: AgentRole): string | undefined {
  return readStored(kv.get(namespace, role === 'manager' ? 'standard-manager' : 'standard-agent'))?.text;
}

function readStored(value: unknown): StoredStandard | undefined {
  if (!isPlainObject(value) || typeof value.text !== 'string') return undefined;
  const [offered, pendingFrom] = [value.offered, value.pendingFrom].map((each) => trimmed(each) || undefined);
  return { text: cleanPromptText(value.text), offered, pendingFrom };
}
