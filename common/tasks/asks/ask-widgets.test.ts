import { expect, test } from 'vitest';
import { askTitle } from './ask-title.ts';
import { approveDetails, askWidgetFromTool } from './tool-widget.ts';
import { widgetForKind } from './widget-for-kind.ts';

test.each([
  [{ type: 'choice', title: ' ', question: 'Which?', label: 'No' }, 'Which?'],
  [{ type: 'confirm', instructions: 'x'.repeat(121) }, `${'x'.repeat(119)}…`],
  [{ type: 'record', script: 'Hello', mode: 'video' }, 'Record with teleprompter'],
  [{ type: 'record', fileId: 'f', mode: 'video' }, 'Record a voice-over'],
  [{ type: 'form', fields: [{ label: 'Name' }, { name: 'street' }, { label: 'City' }] }, 'Name, street +1'],
  [{ type: 'checklist', items: [' Milk ', '', { text: 'Eggs' }] }, 'Milk, Eggs'],
  [{ type: 'checklist', items: 'none' }, 'Checklist'],
])('the title of %j', (widget, title) => {
  expect(askTitle(widget)).toBe(title);
});

test('a to-do switched to another kind keeps its id and due time, and nothing of the old kind', () => {
  const old = { type: 'timer', id: 'shop', due: 'friday', repeat: 'daily', at: '09:00' };
  expect(widgetForKind('checklist', 'Milk, eggs; ;tea', old)).toEqual({
    type: 'checklist',
    id: 'shop',
    due: 'friday',
    items: ['Milk', 'eggs', 'tea'],
  });
  expect(() => widgetForKind('callout', 'Milk')).toThrow('Unknown widget type.');
});

test.each([
  [
    { type: 'Approve', action: 'Pay it' },
    { type: 'choice', action: 'Pay it', question: 'Pay it', options: ['Yes', 'No'] },
  ],
  [
    { type: 'poll', options: ['A'], accessRequestId: 'x' },
    { type: 'choice', options: ['A'] },
  ],
  [
    { type: 'choice', question: 'Which?' },
    { type: 'choice', question: 'Which?' },
  ],
  [{ type: 'reminder' }, { type: 'timer' }],
  [
    { type: 'number', question: 'What does it cost?', required: true, why: 'I add it up.' },
    { type: 'form', why: 'I add it up.', fields: [{ label: 'What does it cost?', kind: 'number', required: true }] },
  ],
  [{ type: 'approve', amount: '€1.250' }, '"1.250" may be 1250 or 1.25: I write the one that I mean'],
  [{ type: 'callout' }, 'widget.type must be one of: choice, form, checklist, timer, record, upload, confirm, review'],
])("an agent's widget %j", (given, widget) => {
  expect(askWidgetFromTool(given)).toEqual(widget);
});

test('what an approval loses as a choice is kept as text', () => {
  const more = { details: ' Invoice 7 ', amount: { value: 12, currency: 'EUR' }, risk: 'low' };
  expect(approveDetails({ type: 'APPROVE', ...more })).toBe('Invoice 7\n\nAmount: 12 EUR\n\nRisk: low');
  expect(approveDetails({ type: 'approve', amount: '300 dollars' })).toBe('Amount: 300 dollars');
  expect(approveDetails({ type: 'choice', ...more })).toBe('');
});
