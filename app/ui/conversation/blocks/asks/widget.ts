import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import type { BlockOf, BlockType } from '../../../../../common/blocks/block.ts';
import type { JsonObject } from '../../../../../common/json.ts';
import { readWidgetDraft, writeWidgetDraft } from '../../../data/storage/widget-drafts.ts';

export interface WidgetProps<Type extends BlockType> {
  block: BlockOf<Type>;
  draftKey: string;
  /** Whether the person has begun an answer here, which their next words in the chat are not to replace. */
  noteTyped?(typed: boolean): void;
  /** True when the runtime took the answer; never rejects. */
  submit(answer: JsonObject): Promise<boolean>;
  busy: boolean;
  /** Only where the ask is a to-do. */
  snooze?(until: number): Promise<boolean>;
  authorId?: string;
}

/** A value that outlives the page. `read` makes it from the stored draft, which may be missing or anything at all. */
export function useDraftState<Value>(
  key: string,
  read: (draft: unknown) => Value,
  noteTyped?: WidgetProps<BlockType>['noteTyped'],
) {
  const [value, setValue] = useState(() => read(readWidgetDraft(key)));
  const latest = useRef({ key, value });
  // A message that was streaming may end under another id, and its to-do comes later: the draft moves along.
  useLayoutEffect(() => {
    const before = latest.current.key;
    if (before === key) return;
    latest.current.key = key;
    if (readWidgetDraft(before) !== undefined) {
      writeWidgetDraft(key, latest.current.value);
      writeWidgetDraft(before, undefined);
    } else if (readWidgetDraft(key) !== undefined) change(() => read(readWidgetDraft(key)));
  }, [key]);

  const isTyped = () => JSON.stringify(latest.current.value) !== JSON.stringify(read(undefined));
  useEffect(() => {
    if (isTyped()) noteTyped?.(true);
  }, []);

  function change(next: (value: Value) => Value): void {
    latest.current.value = next(latest.current.value);
    writeWidgetDraft(latest.current.key, latest.current.value);
    setValue(latest.current.value);
    noteTyped?.(isTyped());
  }
  return [value, change] as const;
}

export function withToggled<Item>(items: Item[], item: Item): Item[] {
  return items.includes(item) ? items.filter((other) => other !== item) : [...items, item];
}
