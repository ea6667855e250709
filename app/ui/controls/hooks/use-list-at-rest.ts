import { useRef, useState } from 'preact/hooks';
import { type ListPart, listPart, type Part } from '../../../../common/list-part.ts';
import { firstOf } from '../../data/load/first-of.ts';
import { runOrNotify } from '../notices/toasts.ts';
import { useAnswerAtRest } from './use-answer-at-rest.ts';

interface ListAtRest<Item> {
  items?: readonly Item[];
  error?: string;
  /** There when the list goes on behind the items. */
  showMore?(): Promise<void>;
}

const mostAtOnce = 100;

/** A list that answers a question as `useAnswerAtRest` does, `atOnce` items at a time. */
export function useListAtRest<Question, Item>(
  question: Question | undefined,
  atOnce: number,
  read: (question: Question, part: Part) => Promise<Item[]>,
  idOf: (item: Item) => string,
): ListAtRest<Item> {
  const first = useAnswerAtRest(question, async (asked) => listPart(await read(asked, { limit: atOnce + 1 }), atOnce));
  const [later, setLater] = useState<{ first?: ListPart<Item>; whole: ListPart<Item> }>();
  const isReading = useRef(false);
  const shown = later && later.first === first.data ? later.whole : first.data;

  async function showMore(): Promise<void> {
    if (question === undefined || !shown || isReading.current) return;
    isReading.current = true;
    const { items } = shown;
    const longer = () => firstOf((part) => read(question, part), items.length + atOnce, mostAtOnce, idOf, items);
    const whole = await runOrNotify(longer, 'Could not read more');
    isReading.current = false;
    if (whole) setLater({ first: first.data, whole });
  }

  return { items: shown?.items, error: first.error, showMore: shown?.more ? showMore : undefined };
}
