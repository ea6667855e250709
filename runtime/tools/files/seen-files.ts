import { statSync } from 'node:fs';
import { attempt } from '../../../common/attempt.ts';
import { fileStamp } from '../../media/paths/file-stamp.ts';
import type { Services } from '../../services.ts';
import { threadOfTurn } from '../../visibility/colleague-turn.ts';
import { verdictFor } from '../pipeline/pass-gate.ts';
import type { ToolContext, ToolRun } from '../tool-context.ts';
import { shownPath } from './workspace-paths.ts';

const maxFiles = 5000;
/** By context and path: the state of the file that the agent has read or left. A context knows nothing of another one's turns. */
const seen = new WeakMap<Services, Map<string, string | undefined>>();

export function noteSeen(context: ToolContext, path: string): void {
  const [known, key] = [seenIn(context.services), keyOf(context, path)];
  known.delete(key);
  known.set(key, stampOf(path));
  const [oldest] = known.keys();
  if (known.size > maxFiles && oldest !== undefined) known.delete(oldest);
}

/** Why the agent may not write over the file: it would replace what somebody has saved since it looked. */
export function changedText(context: ToolContext, path: string): string | undefined {
  const [key, stamp] = [seenKey(context, path), stampOf(path)];
  if (stamp === undefined || key === undefined || seenIn(context.services).get(key) === stamp) return undefined;
  return refusal(context, path, 'was changed since I last read or wrote it');
}

/** The same for a file that it never read, unless it would have to ask for that, or the person said yes to the writing. */
export function unreadText(context: ToolRun, path: string): string | undefined {
  if (stampOf(path) === undefined || seenKey(context, path) !== undefined) return undefined;
  if (context.yes.named || verdictFor(context, { capability: 'read', path }) !== 'open') return undefined;
  return refusal(context, path, 'holds something that I have not read');
}

function refusal(context: ToolContext, path: string, why: string): string {
  return `${shownPath(context, path)} ${why}, so nothing was written. I read it first, then write it with what is still wanted of it, or take another name.`;
}

/** Nothing where nothing can be lost. */
function stampOf(path: string): string | undefined {
  const stats = attempt(() => statSync(path));
  return stats?.isFile() && stats.size > 0 ? fileStamp(stats) : undefined;
}

/** A part begins with what its origin knows. */
function seenKey(context: ToolContext, path: string): string | undefined {
  const origin = context.split && keyOf(context, path, context.split.parentThread);
  return [keyOf(context, path), origin].find((key) => key !== undefined && seenIn(context.services).has(key));
}

function keyOf(context: ToolContext, path: string, thread = threadOfTurn(context.services, context)): string {
  return [context.fromPc, context.agent.id, thread, path].join('\n');
}

function seenIn(services: Services): Map<string, string | undefined> {
  const known = seen.get(services) ?? new Map<string, string | undefined>();
  if (!seen.has(services)) {
    seen.set(services, known);
    services.bus.on('ids.moved', () => known.clear());
  }
  return known;
}
