import type { Evidence } from '../../../../common/records/task.ts';

export interface EvidenceTarget {
  kind: 'file' | 'link';
  target: string;
}

/** `ok` is absent for what could not be looked at: that counts neither way. */
export interface Finding {
  ok?: boolean;
  says: string;
}

const maxTargets = 8;

/** What the runtime can look at for itself among the cited evidence, each once. */
export function evidenceTargets(items: readonly Evidence[]): EvidenceTarget[] {
  const byText = new Map(items.flatMap((item) => targetOf(item) ?? []).map((found) => [found.target, found]));
  return [...byText.values()].slice(0, maxTargets);
}

function targetOf({ kind, ref = '', label }: Evidence): EvidenceTarget | undefined {
  const candidates = [ref.trim(), label.trim()];
  const link = candidates.find((text) => /^https?:\/\/\S+$/i.test(text));
  if (link) return { kind: 'link', target: link };
  const path = kind === 'file' || kind === 'screenshot' ? candidates.find((text) => /[/\\]/.test(text)) : undefined;
  return path ? { kind: 'file', target: path } : undefined;
}
