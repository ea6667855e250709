import { expect, test } from 'vitest';
import type { JsonObject } from '../../json.ts';
import { answerText, summaryLine } from './answer-text.ts';
import { declineOf } from './decline.ts';

const photo = 'a'.repeat(64);
const lost = 'b'.repeat(64);
const fileName = (id: string) => (id === photo ? 'photo.jpg' : undefined);
const choice = { type: 'choice', options: [{ value: 'b', label: 'Blue' }, { value: 2, label: 'Two' }, 'Plain'] };
const form = {
  type: 'form',
  fields: [{ name: 'city', label: 'City' }, { name: 'key', label: 'Key', kind: 'secret' }, { name: 'constructor' }],
};
const upload = { type: 'upload' };

test.each<[JsonObject | undefined, unknown, string]>([
  [choice, { choices: [2, ' b ', '', 'Plain'], note: 'soon' }, 'Two, Blue, Plain\nsoon'],
  [choice, 'b', 'Blue'],
  [choice, { other: ' Neither, take green ' }, 'Neither, take green'],
  [choice, { choices: ['b', 'teal'], other: 'teal' }, 'Blue, teal'],
  [choice, null, 'Answered'],
  [{ type: 'approve' }, { choice: 'NO' }, 'No'],
  [{ type: 'approve' }, false, 'No'],
  [{ type: 'approve' }, { approved: false, note: 'No' }, 'No'],
  [{ type: 'approve' }, { approved: true, note: ' fine ' }, 'Yes\nfine'],
  [{ type: 'approve' }, true, 'Yes'],
  [{ type: 'approve' }, { other: 'Nein, zu teuer' }, 'Nein, zu teuer'],
  [{ type: 'approve' }, { done: true, note: 'Not before Monday' }, 'Not before Monday'],
  [{ type: 'approve' }, { done: true }, 'Answered'],
  [{ type: 'confirm', confirmLabel: ' Paid ' }, {}, 'Paid'],
  [{ type: 'review' }, { verdict: ' ' }, 'Looked at it'],
  [{ type: 'timer' }, { event: 'snoozed' }, 'Snoozed'],
  [{ type: 'timer' }, { event: 'toString' }, 'toString'],
  [{ type: 'record' }, { seconds: 59.5 }, 'Recorded 1:00'],
  [{ type: 'record' }, { seconds: 'long' }, 'Recorded'],
  [upload, { files: [photo.toUpperCase(), lost, 'C:\\in\\photo.jpg', '/tmp/b.pdf'] }, 'Uploaded photo.jpg, b.pdf'],
  [upload, { files: [photo, photo], names: ['May.jpg', 'June.jpg'] }, 'Uploaded May.jpg, June.jpg'],
  [upload, { files: [lost, ' ', lost], names: ['claimed.exe'] }, 'Uploaded 2 files'],
  [upload, { files: [] }, 'Uploaded'],
  [{ type: 'checklist' }, { checked: 'a', open: ['b', 3] }, 'Checked: a\nStill open: b, 3'],
  [{ type: 'checklist' }, {}, 'Nothing checked'],
  [form, { values: { key: 'hunter2', city: ['Ulm', '', true] }, note: 'n' }, 'City: Ulm, yes\nKey: saved\nn'],
  [form, { values: { key: 'secret://key', scan: { fileId: lost, name: 's.pdf' } } }, 'Key: secret://key\nscan: s.pdf'],
  [form, { values: { key: ' ' } }, 'Sent'],
  [form, { values: { 'How many?': 6 } }, 'How many? 6'],
  [
    { type: 'app' },
    { done: true, take: photo, at: { x: 1 }, note: 'n' },
    'Done in mini-app\ntake: photo.jpg\nat: {"x":1}\nn',
  ],
  [{ type: 'app' }, { manual: true }, 'Marked done by hand'],
  [undefined, ' sure ', 'sure'],
])('%j answered with %j', (widget, answer, text) => {
  expect(answerText(widget, answer, fileName)).toBe(text);
});

test('a page, which has no lookup, names uploads as the answer does', () => {
  expect(answerText(upload, { files: ['', photo, lost], names: ['', 'me.png'] })).toBe('Uploaded me.png, a file');
});

test('what a mini-app hands back is whole, and what nobody can write out does no harm', () => {
  const deep = JSON.parse(`${'['.repeat(50_000)}${']'.repeat(50_000)}`);
  const wide = Object.fromEntries(Array.from({ length: 9 }, (_, n) => [`k${n}`, 'x'.repeat(900)]));
  const text = answerText({ type: 'app' }, { deep, ...wide, note: 'kept' });
  expect(text).toBe(['Done in mini-app', ...Object.keys(wide).map((key) => `${key}: ${wide[key]}`), 'kept'].join('\n'));
  expect(summaryLine(text)).toHaveLength(300);
  expect(summaryLine('Checked:  a\r\n\n Still open: b')).toBe('Checked: a · Still open: b');
});

test.each([
  [{ answer: { declined: true, reason: ' no \n time ' } }, 'confirm', { declined: true, reason: 'no time' }],
  [{ answer: { declined: true, reason: null } }, 'confirm', { declined: true }],
  [{ answer: { declined: true, value: 1 } }, 'confirm', undefined],
  [{ answer: { declined: true, reason: 5 } }, 'confirm', undefined],
  [{ answer: { declined: true } }, 'app', undefined],
  [{ answer: 'anything', decline: true }, 'app', { declined: true }],
])('%j on a %s to-do declines as %j', (request, type, decline) => {
  expect(declineOf(request, { widget: { type } })).toEqual(decline);
});
