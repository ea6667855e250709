import { is } from '../fields/is.ts';
import type { PaneTarget, StoredTab } from '../records/side-tabs.ts';
import { method, type Ok, reading, repeatable } from './method.ts';

const entry = is.object<StoredTab>();
const people = is.texts(200).maybe();

export const paneMethods = {
  'pane.targets': reading<PaneTarget[]>().takes('The people whose side pane a tab can be opened in, with their PCs.'),
  'pane.open': method<Ok & { pc: string }>().takesOnly("Opens a tab in a person's side pane; the owner's by default.", {
    person: is.text(90).bounded().maybe(),
    pc: is.id.maybe(),
    entry,
  }),
  'pane.share': repeatable<Ok & { people: string[] }>().takesOnly('Shares a tab live with people of the company.', {
    entry,
    people,
    add: people,
    remove: people,
    pcs: is.object<Record<string, string>>().maybe(),
  }),
};
