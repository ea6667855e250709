import { toJson } from '../../../common/columns.ts';
import { asObject, asText } from '../../../common/json.ts';
import type { RunItem } from '../../../common/records/run.ts';
import { engineErrors } from '../../engines/contract/engine-errors.ts';
import { broughtChange, broughtNews } from '../../org/delivery/brakes/turn-news.ts';
import { readingTool } from '../../org/delivery/brakes/what-is-new.ts';
import type { Services } from '../../services.ts';
import type { Attempt } from './run-attempt.ts';
import type { Turn } from './turn.ts';

/** In a row, for the same work. Then a person says whether it goes on. */
const maxTurns = 10;
/** A turn that used up its steps and changed nothing has read at least so much. */
const manyReads = 20;
/** So often it may use up its steps for nothing, and be sent back to that by no check-in. */
const maxVainTurns = 3;
/** So many tries may be cut off by a provider after they got on: or work without end would go on for ever. */
const maxCutTries = 20;
const vainText = `${maxVainTurns} times in a row this took many steps, and nothing came of it. Say what to do otherwise, or have it tried again.`;
const outOfSteps = 'out-of-steps';

/** How much the turn has read that no earlier try of the same work had. */
function readAnew({ runs, tools }: Services, { runId, unfinishedBefore }: Turn): number {
  const isReading = ({ name = '', data }: RunItem) =>
    data.own ? readingTool.test(name) : (asText(data.category) || tools.get(name)?.category) === 'read';
  const readBy = (id: string) => {
    const items = runs.items(id, { kinds: ['tool_call', 'tool_result'] });
    const failed = new Set(items.flatMap(({ kind, data }) => (kind === 'tool_result' && !data.ok ? data.callId : [])));
    const calls = items.filter((item) => item.kind === 'tool_call' && !failed.has(item.data.callId) && isReading(item));
    return calls.map(({ name, data }) => `${name} ${toJson(asObject(data.args))}`);
  };
  const before = new Set(unfinishedBefore.flatMap(({ id }) => readBy(id)));
  return new Set(readBy(runId).filter((call) => !before.has(call))).size;
}

/** Whether a try that its provider cut off was worth it. After many such tries, a further one has to end. */
export function gotOnBeforeFailure(services: Services, turn: Turn): boolean {
  const paid = turn.unfinishedBefore.filter(({ id }) => services.runs.items(id, { kinds: ['tool_call'] }).length > 0);
  return paid.length < maxCutTries && (broughtNews(services, turn.runId) || readAnew(services, turn) > 0);
}

/** Work that got on until its turn had no steps left goes on in another one. */
export function goOnAfterSteps(services: Services, turn: Turn, result: Attempt): Attempt {
  const { runId, unfinishedBefore, work } = turn;
  // A part has only its one turn.
  if (!result.error?.details?.outOfSteps || turn.signal.aborted || work.split) return result;
  if (!broughtChange(services, runId) && readAnew(services, turn) < manyReads) {
    const isLast = unfinishedBefore.filter(({ status }) => status === 'failed').length >= maxVainTurns - 1;
    return isLast ? { ...result, error: { ...engineErrors.failed(vainText), details: { noUse: true } } } : result;
  }
  const others = unfinishedBefore.findIndex(({ id }) => services.runs.notes([id], outOfSteps).length === 0);
  if ((others < 0 ? unfinishedBefore.length : others) >= maxTurns) {
    const message = `This has taken ${maxTurns + 1} turns in a row, each with as many steps as a turn may have, and it still gets on. Should it go on? “Retry” lets it.`;
    return { ...result, error: { ...engineErrors.failed(message), details: { noUse: true } } };
  }
  turn.note({ outOfSteps: true }, outOfSteps);
  turn.handOver = 'My last turn had as many steps as one may have. I go on where I stopped.';
  turn.cutOff('steps');
  return { ...result, stop: 'interrupted' };
}
