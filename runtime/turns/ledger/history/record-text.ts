import { countOf, firstChars } from '../../../../common/text/cut-text.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { rebuiltContextHeadings } from '../../../org/agent-texts/lines/escape-lines.ts';
import type { Services } from '../../../services.ts';
import { isLive } from '../context-item.ts';
import type { Entry } from '../read-entry.ts';
import { allAsShown } from './as-shown.ts';

const maxOutputChars = 4000;
const minChars = 2000;

/** A thread's record for a session that cannot be filled with it natively; nothing for an empty one. */
export function recordText(services: Services, agentId: string, thread: string, budget: number): string | undefined {
  const read = () => recordTextOf(services, services.ledger.entries(agentId, thread), budget);
  return guarded(services.log, 'the record could not be read as text', read, { agentId, thread });
}

/** What a session lacks since one of its turns was stopped. `from` is a place in the ledger. */
export function missedText(
  services: Services,
  { agentId, thread }: { agentId: string; thread: string },
  from: number,
  budget: number,
): string | undefined {
  const entries = () => services.ledger.entries(agentId, thread).filter(({ order }) => order >= from);
  const read = () => recordTextOf(services, entries(), budget, rebuiltContextHeadings.missed);
  return guarded(services.log, 'the record could not be read as text', read, { agentId, thread });
}

function recordTextOf(
  { secrets }: Services,
  entries: readonly Entry[],
  budget: number,
  heading = rebuiltContextHeadings.record,
): string | undefined {
  const shown = allAsShown(entries.filter((entry) => !isLive(entry) && entry.kind !== 'reasoning'));
  if (shown.length === 0) return undefined;
  const kept: string[] = [];
  let room = Math.max(minChars, budget * 2);
  for (const entry of shown.toReversed()) {
    const text = entryText(entry, (whole) => secrets.redact(whole));
    room -= text.length + 2;
    if (room < 0) break;
    kept.push(text);
  }
  const left = shown.length - kept.length;
  if (left > 0) kept.push(`(${countOf(left, 'earlier item')} of my record left out here for space; they are kept)`);
  return [heading, ...kept.reverse()].join('\n\n');
}

function entryText({ itemId, kind, text, call }: Entry, mask: (text: string) => string): string {
  if (!call) return mask(`${kind === 'assistant' ? '(me) ' : ''}${text.trim()}`);
  const cut = (whole: string) =>
    whole.length > maxOutputChars
      ? `${firstChars(whole, maxOutputChars)}… [cut here; the record keeps it whole – context.restore ${itemId}]`
      : whole;
  const failed = call.ok ? '' : ' (failed)';
  return `(me) ${call.name} ${cut(mask(JSON.stringify(call.args)))}${failed}\n${cut(mask(call.output))}`;
}
