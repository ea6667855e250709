import type { ComponentChildren } from 'preact';
import { useEffect } from 'preact/hooks';
import { rpc } from '../../foundation/link/rpc.ts';
import { failedWith } from '../../foundation/link/rpc-error.ts';
import { SignalMap } from '../signal-map.ts';
import type { Line } from './line.ts';
import { findLine, linesLoaded } from './lines-store.ts';

/** Lines that something names, far from those that their chat has loaded. */
const farLines = new SignalMap<Line | null>();
/** Since the link last opened. */
const asked = new Set<string>();
/** One after the other, as many lines may answer far ones. */
let reads = Promise.resolve();

rpc.onOpen(() => asked.clear());
rpc.on('message.updated', (line) => farLines.peek(line.id) && farLines.set(line.id, line));
rpc.on('message.removed', ({ id }) => farLines.peek(id) && farLines.set(id, null));

/** A line, wherever in its chat it stands. Null when it was deleted or is not for this person; nothing while it is read. */
export function useLine(chatId: string, lineId: string): Line | null | undefined {
  const loaded = findLine(chatId, lineId);
  const isFar = !loaded && linesLoaded(chatId);
  useEffect(() => {
    if (!isFar || asked.has(lineId)) return;
    asked.add(lineId);
    reads = reads
      .then(async () => farLines.set(lineId, await readLine(chatId, lineId)))
      .catch(() => void asked.delete(lineId));
  }, [lineId, isFar]);
  return loaded ?? farLines.get(lineId);
}

interface FarLineProps {
  chatId: string;
  lineId: string;
  show(line?: Line | null): ComponentChildren;
}

/** For a view that is there before this code is. */
export function FarLine({ chatId, lineId, show }: FarLineProps) {
  return show(useLine(chatId, lineId));
}

async function readLine(conversationId: string, lineId: string): Promise<Line | null> {
  try {
    const [previous] = await rpc.call('messages.list', { conversationId, before: lineId, limit: 1 });
    // On a phone, lines of the same moment have the same number.
    const next = await rpc.call('messages.list', { conversationId, afterSeq: previous?.seq ?? 0, limit: 5 });
    return next.find(({ id }) => id === lineId) ?? null;
  } catch (error) {
    if (failedWith(error, 'not_found')) return null;
    throw error;
  }
}
