import type { Sent } from '../../common/methods/methods.ts';

type Patch = NonNullable<Sent<'tasks.update'>['patch']>;

/**
 * For each field that people may change in a task: another value than a new to-do with the one step "Write" has, and what
 * becomes of it on a member's PC (`members-fields.test.ts`). A new field gets its line here.
 */
export const taskChanges: {
  [Field in keyof Required<Patch>]: [value: Patch[Field], asMember: 'own' | 'company' | 'no'];
} = {
  title: ['Offer for Meyer', 'company'],
  notes: ['On both sides', 'company'],
  at: [1_900_000_000_000, 'company'],
  minutes: [30, 'company'],
  priority: [1, 'company'],
  doneWhen: ['It is printed', 'company'],
  plan: [['Write', 'Send'], 'company'],
  tick: [{ id: 'p1', text: 'Write', done: true }, 'company'],
  parentId: ['', 'company'],
  sort: [7, 'own'],
  private: [true, 'no'],
  kind: ['quest', 'no'],
  dependsOn: [[], 'no'],
  status: ['open', 'company'],
};
