import type { Cell } from './cells.ts';

export interface Field {
  /**
   * What it is changed together with: the first column or field of its part. "record": it comes with the latest version
   * of the whole. Without it, it is changed by itself, and of two PCs' changes the later stays: `PartMerge` has no other rule.
   * One that looks at the values ("the greater stays") would also have to know that they were changed apart, or nobody could
   * lower the greater one again.
   */
  with?: string;
  /** Each person's own: the company's record has the owner's, with which a member's begins. Else it is the company's. */
  own?: true;
  /**
   * What a member's device gets, if their page shows the record at all. "change": a change of theirs is one of the company's,
   * also from a PC without a link. "ask": one that only the company's PC can make for them.
   */
  member?: 'read' | 'ask' | 'change';
  /** An undo brings it back. */
  undo?: true;
}

export interface SharedColumn extends Field {
  /** What the record has of it, under the column's name in the code's spelling. Without it, the record's own reader sees to it. */
  kept?: Cell<unknown>;
  /** Of a JSON object whose fields are changed by themselves. Those that a newer version has added are, too. */
  fields?: Readonly<Record<string, Field>>;
  /** The values that are shared: among all others each PC changes it by itself. */
  values?: readonly string[];
}

export const whole = { with: 'record' } as const;
export const wholeRead = { with: 'record', member: 'read' } as const;
export const read = { member: 'read' } as const;
export const own = { own: true } as const;
export const single = {} as const;

/** What a reader gets of a field: all of it, a form that is made for them, or nothing. */
export type Told = 'all' | 'form' | 'none';
