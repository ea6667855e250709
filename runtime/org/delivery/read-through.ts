/** What a running turn has taken in of the chats. */
export interface TurnReading {
  /** The newest line of its own chat that it was started with. */
  lastSeq: number;
  /** The newest one steered in since. */
  steeredSeq: number;
  /** The same for other chats, by chat id. */
  others: ReadonlyMap<string, number>;
  /** Handed to the engine, which has not confirmed them yet; `after` is the line before each. */
  unconfirmed: readonly { chatId: string; after: number }[];
}

/** By chat: the line up to which a turn had read it when it wrote something. */
export type ReadSoFar = ReadonlyMap<string, number>;

/** The line up to which the turn has surely read a chat. */
export function readThroughSeq(turn: TurnReading, chatId: string, ownChatId: string | undefined): number {
  const own = chatId === ownChatId;
  const unconfirmed = turn.unconfirmed.filter((delivery) => delivery.chatId === chatId).map(({ after }) => after);
  const seq = Math.min(own ? turn.steeredSeq : (turn.others.get(chatId) ?? 0), ...unconfirmed);
  return own ? Math.max(seq, turn.lastSeq) : seq;
}
