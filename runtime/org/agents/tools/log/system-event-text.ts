import type { JsonObject } from '../../../../../common/json.ts';
import { isGiven, isPlainObject } from '../../../../../common/json.ts';
import type { RunItem } from '../../../../../common/records/run.ts';
import { countOf } from '../../../../../common/text/cut-text.ts';
import { joined } from '../../../../../common/text/wording.ts';

const text = (value: unknown) => (isGiven(value) && typeof value !== 'object' ? String(value) : '');
const inBrackets = (value: unknown) => (text(value) ? ` (${text(value)})` : '');
const spaced = (value: unknown) => text(value).replaceAll('_', ' ');

/** By the key that marks a note; of several, the first one here counts. */
const events: Record<string, (note: JsonObject) => string> = {
  failover({ failover }) {
    const { to, reason } = isPlainObject(failover) ? failover : ({} as JsonObject);
    return `Switched to ${text(to) || 'another model'} (${reason === 'limit' ? 'limit reached' : 'model unavailable'})`;
  },
  modelSet(note) {
    const { model, from } = isPlainObject(note.modelSet) ? note.modelSet : note;
    return `Model set to ${text(model) || 'another model'}${text(from) && ` (was ${text(from)})`}`;
  },
  compacted: ({ compacted }) =>
    `Context compacted${compacted === 'stateless' || compacted === true ? '' : inBrackets(compacted)}`,
  checkpoint: () => 'Hand-over written',
  fold: ({ fold, reason, hidden = 0 }) =>
    fold === 'kept'
      ? `Context not folded${inBrackets(reason)}`
      : `Context folded: ${hidden} earlier parts behind the hand-over`,
  sessionRenewed: ({ sessionRenewed }) => `New session${inBrackets(sessionRenewed)}`,
  fresh: ({ fresh, history }) => `Fresh session${inBrackets(fresh)}${history === 'rebuilt' ? ', history rebuilt' : ''}`,
  sessionDropped: ({ sessionDropped }) => `Session dropped${inBrackets(spaced(sessionDropped))}`,
  rebuild({ rebuild, why, reason }) {
    if (rebuild === 'skipped') return `Session rebuild skipped${inBrackets(why)}`;
    const fellBack = rebuild === 'fallback' || rebuild === 'revert_fallback';
    return fellBack ? `Session rebuild fell back${inBrackets(text(why) || spaced(reason))}` : 'Session rebuilt';
  },
  fit: (note) => `${(isPlainObject(note.fit) ? note.fit : note).hidden ?? 0} older parts left out to fit the context`,
  previousAttempt: () => 'Continues after an earlier attempt',
  imagesHidden: () => 'Images left out: this model reads no images',
  released: () => 'Turn released: it did not stop after its abort',
  stalled: ({ stalled }) =>
    `Engine quiet for ${typeof stalled === 'number' ? `${Math.round(stalled)} s ` : ''}– attempt cut`,
  steered: ({ lines }) => `${countOf(Number(lines ?? 0), 'new line')} reached the running turn`,
  told: () => 'Told something while working',
  relayed: ({ mode }) => `Relayed while working${inBrackets(mode)}`,
  traceAsText: () => 'Engine trace kept as text',
  splitSeed: ({ splitSeed }) => `Split started${inBrackets(splitSeed)}`,
  decision(note) {
    const { question, outcome } = isPlainObject(note.decision) ? note.decision : note;
    return joined(' → ', [joined(': ', ['Decision', text(question)]), text(outcome)]);
  },
  mailReplyAttempted: () => 'Mail reply sent',
  summary: ({ summary }) => text(summary),
};

export function systemEventText({ name, data }: RunItem): string {
  const [, textOf] = Object.entries(events).find(([key]) => isGiven(data[key]) && data[key] !== false) ?? [];
  return textOf?.(data) || name || 'System note';
}
