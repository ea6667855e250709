import type { Services } from '../../services.ts';

const wordKeys = ['title', 'notes', 'doneWhen', 'text'] as const;

type TaskWords = { [Key in (typeof wordKeys)[number]]?: string | null } & { plan?: string[] };

/** Puts handles in place of stored secrets. Not for a colleague's words: a handle would confirm a guessed password. */
export function maskTaskWords<Words extends TaskWords>({ secrets }: Services, words: Words): Words {
  const masked: TaskWords = {};
  for (const key of wordKeys) if (words[key]) masked[key] = secrets.redact(words[key]);
  if (words.plan) masked.plan = words.plan.map((step) => secrets.redact(step));
  return { ...words, ...masked };
}
