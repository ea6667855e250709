import { liveBlock } from '../../engines/shared/input-parts.ts';
import { isLive, liveRef } from '../ledger/context-item.ts';
import { shownTokens } from '../ledger/history/as-shown.ts';
import { pastMessages } from '../ledger/history/past-messages.ts';
import type { Piece } from '../ledger/record/input-pieces.ts';
import type { AttemptContext } from './attempt-context.ts';
import { applyMarks, foldToFit, historyRoom, renewOffer } from './context-room.ts';
import type { AttemptSession } from './open-session.ts';
import { volatileChanges } from './prompt-changes.ts';
import { shownToRecurring } from './recurring-turn.ts';
import { cutRunsOf, unrecordedInput } from './repeated-input.ts';
import { historyKey, readVolatileSent, saveVolatileSent } from './session-records.ts';

/**
 * For an engine that keeps nothing, the ledger is the session: the request is the last one, the model's answer, and
 * what is new. The earlier volatile sections stay in it, so only those that changed are sent.
 */
export async function openHistory(context: AttemptContext): Promise<AttemptSession> {
  const { services, store, record } = context;
  const { kv, ledger, clock } = services;
  const room = historyRoom(context);
  let isNew = applyMarks(context);
  let entries = await ledger.readEntries(store);
  const isFull = shownTokens(entries) > room;
  if (isFull) {
    await foldToFit(context, room);
    isNew = applyMarks(context) || isNew;
  }
  if (isNew) await renewOffer(context);
  // What was deleted meanwhile must not come back either.
  if (isFull || isNew) entries = await ledger.readEntries(store);
  const { prompt, offer } = context;
  const part = shownToRecurring(context, entries);

  // The record of what was sent holds as long as its last block is there.
  const key = { ...context.key, engine: historyKey };
  const told = readVolatileSent(kv, key, entries.findLast(isLive)?.itemId);
  const { text: volatile, sections } = volatileChanges(prompt.sections, told?.sections);
  const live: Piece[] = volatile ? [{ kind: 'message', text: liveBlock(volatile), ref: liveRef }] : [];
  const input = unrecordedInput(context, cutRunsOf(context.turn));
  const block = record.open([...live, ...input.flatMap(({ pieces }) => pieces)]).find(isLive);
  if (block) saveVolatileSent(kv, key, block.itemId, { sections }, clock.now());

  return {
    request: {
      system: { stable: prompt.stable, volatile: part ? volatileChanges(prompt.sections).text : volatile },
      tools: offer.native,
      history: pastMessages(part ?? entries, offer.native, part !== undefined || store.head().folded),
      input: input.map(({ item }) => item),
      onStep: (text, kept) => record.step(text, kept),
    },
    hub: offer.hub,
    onEvent: () => {},
    close: (result) => ({ result }),
  };
}
