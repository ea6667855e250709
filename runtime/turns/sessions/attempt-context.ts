import type { Engine } from '../../engines/contract/engine.ts';
import type { InputItem } from '../../engines/contract/engine-request.ts';
import type { Prompt } from '../../prompts/sections/prompt.ts';
import type { Services } from '../../services.ts';
import type { ToolOffer } from '../../tools/offer/tool-offer.ts';
import type { AttemptRecord } from '../ledger/record/attempt-record.ts';
import type { Piece } from '../ledger/record/input-pieces.ts';
import type { ThreadStore } from '../ledger/thread-store.ts';
import type { Turn } from '../run/turn.ts';
import type { SessionKey } from './session-records.ts';

/** What the steps of opening a session share. */
export interface AttemptContext {
  services: Services;
  turn: Turn;
  engine: Engine;
  key: SessionKey;
  store: ThreadStore;
  record: AttemptRecord;
  prompt: Prompt;
  offer: ToolOffer;
  /** What is new in this turn, each item with the pieces that it is recorded as. */
  input: { item: InputItem; pieces: Piece[] }[];
}
