import { expect, test } from 'vitest';
import type { UiNode } from '../../../common/desktop/ui-node.ts';
import type { JsonObject } from '../../../common/json.ts';
import { elements, screen } from '../played-screen.test-support.ts';

// What people have agents do on their desktop every day. The counts only ever go down.

type Element = Partial<UiNode>;
const text = (name: string): Element => ({ role: 'text', name, patterns: [] });
const edit = (name: string, value = '', more: Element = {}): Element => ({
  role: 'edit',
  name,
  value,
  patterns: ['value'],
  ...more,
});
const item = (name: string, role = 'listitem'): Element => ({ role, name, patterns: ['select'] });
const buttons = (...names: string[]): Element[] => names.map((name) => ({ name }));
const receipt = [
  text('Your order 4711'),
  text('Blue cup 45.00 €'),
  text('Total 45.00 €'),
  text('Paid with Visa •••• 4242'),
];

const press = (name: string, action = 'invoke'): [string, JsonObject] => ['act', { name, action }];
const key = (keys: string): [string, JsonObject] => ['key', { keys }];
const type = (words: string): [string, JsonObject] => ['type', { text: words }];

const errands: { name: string; app: string; shows: Element[]; steps: [string, JsonObject][] }[] = [
  {
    name: 'a file is found and opened',
    app: 'nemo',
    shows: [
      ...buttons('Back', 'Home', 'Invoices'),
      item('Invoice March 45.00 €.pdf'),
      text('DE02 1203 0000 0000 2020 51'),
    ],
    steps: [press('Home'), press('Invoices'), press('Invoice March 45.00 €.pdf', 'double_click'), key('alt+left')],
  },
  {
    name: 'a letter with a bill is written and saved',
    app: 'soffice.bin',
    shows: [
      ...buttons('Bold', 'Insert Table', 'Save'),
      { name: 'File', role: 'menuitem' },
      ...receipt,
      edit('Letter', 'Please pay the total of 45.00 € to DE02 1203 0000 0000 2020 51.', { focused: true }),
    ],
    steps: [
      press('Bold'),
      type('Dear Ben,\nthe total is 45 €.\n'),
      press('Insert Table'),
      press('File'),
      key('ctrl+s'),
      press('Save'),
    ],
  },
  {
    name: 'past orders are looked at in the app of a shop',
    app: 'shop-app',
    shows: [
      { name: 'File', role: 'menuitem', expand: 'collapsed' },
      ...buttons('Home', 'Orders', 'Back', 'Refresh'),

      edit('Search', 'cup', { focused: true }),
      item('Order 4711', 'listitem'),
      item('All orders', 'tabitem'),
      ...receipt,
      ...buttons('Details', 'Download invoice', 'Next page', 'Minimize'),
    ],
    steps: [
      press('Orders'),
      press('All orders', 'select'),
      press('Order 4711', 'select'),
      press('Details'),
      type('cup'),
      key('enter'),
      press('Next page'),
      press('Download invoice'),
      press('Refresh'),
      press('Back'),
      press('File', 'expand'),
      press('Home'),
      press('Minimize'),
      key('pagedown'),
    ],
  },
  {
    name: 'a receipt is read in a mail program',
    app: 'thunderbird',
    shows: [
      ...buttons('Get Messages', 'Write', 'Tag', 'Archive', 'Reply'),
      item('Inbox', 'treeitem'),
      item('Your order 4711', 'treeitem'),
      { role: 'document', name: 'Your order 4711', patterns: [] },
      ...receipt.map((one) => ({ ...one, d: 2, p: 8 })),
    ],
    steps: [
      press('Get Messages'),
      press('Inbox', 'select'),
      press('Your order 4711', 'select'),
      press('Tag'),
      press('Write'),
    ],
  },
];

test.each(errands)('nobody is asked while $name', async ({ app, shows, steps }) => {
  const count = async (security: Parameters<typeof screen>[2]) => {
    const { asked } = await screen(app, elements(...shows), security);
    const questions: string[] = [];
    for (const [tool, args] of steps) {
      const { question, text: said } = await asked(`computer.${tool}`, args, () => {});
      if (question) questions.push(question);
      else expect(said).not.toMatch(/elements match|No element/);
    }
    return questions;
  };
  expect(await count({ mode: 'trust', money: 'ask' })).toEqual([]);
  expect(await count({ mode: 'secure', computer: 'yes' })).toEqual([]);
});
