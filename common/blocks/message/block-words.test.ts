import { expect, test } from 'vitest';
import { withBlockWords } from './block-words.ts';

const points = [
  { day: 'Mon', orders: 12, sales: 480.5 },
  { day: 'Tue', orders: null, sales: 90 },
];

test.each([
  [
    { type: 'table', title: 'Rent', columns: ['Flat', 'May', 'June'], rows: [['A', '900', '900']] },
    'Rent\nFlat, May, June\nA, 900, 900',
  ],
  [{ type: 'stats', items: [{ label: 'Orders', value: 1284, delta: '+12 %' }] }, 'Orders: 1284, +12 %'],
  [{ type: 'chart', kind: 'bar', data: points, x: 'day', y: 'sales', unit: '€' }, 'Mon: 480.5 €\nTue: 90 €'],
  [
    { type: 'chart', title: 'Week', kind: 'line', data: points, x: 'day', y: ['orders', 'sales'] },
    'Week\nMon: orders 12, sales 480.5\nTue: sales 90',
  ],
  [{ type: 'steps', items: [{ title: 'Pay', status: 'done' }, { title: 'Ship' }] }, 'Pay (done)\nShip (to do)'],
  [
    {
      type: 'compare',
      options: [{ name: 'Oak', pick: true, facts: { Price: '40 €' }, cons: ['Heavy'] }, { name: 'Ash' }],
    },
    'Oak (my pick)\nPrice: 40 €\nCons: Heavy\nAsh',
  ],
  [{ type: 'media', items: [{ src: 'pics/cat.png' }, { src: 'data:image/png;base64,AAAA' }] }, 'cat.png\nmedia'],
  [{ type: 'progress', label: 'Upload', value: 0.4 }, 'Upload: 40 %'],
  [{ type: 'tabs', tabs: [{ label: 'May', blocks: [{ type: 'callout', text: 'All paid' }] }] }, 'May\nAll paid'],
  [
    {
      type: 'form',
      fields: [
        { label: 'City', value: 'Ulm' },
        { label: 'Key', kind: 'secret' },
      ],
    },
    'City: Ulm\nKey',
  ],
  [{ type: 'approve', action: 'Pay Bo', amount: { value: 90.25, currency: 'EUR' } }, 'Pay Bo\n90.25 EUR'],
  [{ type: 'confirm', title: 'Call Bo', instructions: 'Call Bo' }, 'Call Bo'],
  [{ type: 'record', mode: 'audio' }, 'record'],
])('%j says %j', (block, words) => {
  expect(withBlockWords(`Look:\n\n\`\`\`ui\n${JSON.stringify(block)}\n\`\`\`\nDone`)).toBe(`Look:\n\n${words}\nDone`);
});

test('what is no block keeps its place', () => {
  const code = '```sh\nls\n```';
  expect(withBlockWords(`${code}\n\`\`\`mermaid\ngraph TD\n\`\`\`\n\`\`\`ui\n{"type":"table","rows":[["Re`)).toBe(
    `${code}\n[diagram]\n[table]`,
  );
});
