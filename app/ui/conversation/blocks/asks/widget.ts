import type { BlockOf, BlockType } from '../../../../../common/blocks/block.ts';
import type { JsonObject } from '../../../../../common/json.ts';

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

export function withToggled<Item>(items: Item[], item: Item): Item[] {
  return items.includes(item) ? items.filter((other) => other !== item) : [...items, item];
}
