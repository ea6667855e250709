import { useRef, useState } from 'preact/hooks';
import { type ListPart, listPart, type Part } from '../../../../common/list-part.ts';
import { runOrNotify } from '../notices/toasts.ts';
import { useAnswerAtRest } from './use-answer-at-rest.ts';

interface ListAtRest<Item> {
  items?: readonly Item[];
  error?: string;
  /** There when the list goes on behind the items. */
  showMore?(): Promise<void>;
}

/** A list that answers a question as `useAnswerAtRest` does, `atOnce` items at a time. */
export function useListAtRest<Question, Item>(
  question: Question | undefined,
  atOnce: number,
  read: (question: Question, part: Part) => Promise<Item[]>,
  idOf: (item: Item) => string,
): ListAtRest<Item> {
  const first = useAnswerAtRest(question, async (asked) => listPart(await read(asked, { limit: atOnce + 1 }), atOnce));
  const [later, setLater] = useState<{ first?: ListPart<Item>; whole: ListPart<Item> & { read: number } }>();
  const isReading = useRef(false);
  const shown = later && later.first === first.data ? later.whole : first.data && { ...first.data, read: atOnce };

  async function showMore(): Promise<void> {
    if (question === undefined || !shown || isReading.current) return;
    isReading.current = true;
    const part = { limit: atOnce + 1, skip: shown.read };
    const found = await runOrNotify(() => read(question, part), 'Could not read more');
    isReading.current = false;
    if (!found) return;
    const { items, more } = listPart(found, atOnce);
    // What came meanwhile moves the list on, and some would be there twice.
    const known = new Set(shown.items.map(idOf));
    const whole = [...shown.items, ...items.filter((item) => !known.has(idOf(item)))];
    setLater({ first: first.data, whole: { items: whole, more, read: shown.read + atOnce } });
  }

  return { items: shown?.items, error: first.error, showMore: shown?.more ? showMore : undefined };
}
