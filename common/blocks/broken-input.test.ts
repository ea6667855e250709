import { runInNewContext } from 'node:vm';
import { expect, test } from 'vitest';
import { readDictationMarks } from '../dictation/read-dictation-marks.ts';
import { isPlainObject } from '../json.ts';
import { answerText } from './answers/answer-text.ts';
import { type BlockType, formFieldKinds, type UiBlock } from './block.ts';
import { blockCatalog, blockSpec, isAskBlock } from './catalog/block-catalog.ts';
import { blockErrorLines } from './message/block-error-lines.ts';
import { splitMessageParts } from './message/split-message-parts.ts';
import { normalizeBlock } from './normalize/normalize-block.ts';

const samples: Record<BlockType, object> = {
  callout: { tone: 'warn', text: 'Hot' },
  steps: { items: [{ title: 'Cut', text: 'thin', status: 'done' }, 'Mix'] },
  table: { columns: ['a', { key: 'b', label: 'B', align: 'right' }], rows: [[1, 2], { a: 1, b: 2 }], caption: 'c' },
  stats: { items: [{ label: 'MRR', value: 12, delta: '+3', trend: 'up', hint: 'h' }] },
  chart: { kind: 'scatter', data: [{ a: '1', b: '2k' }], x: 'a', y: ['b'], stacked: true },
  timeline: { items: [{ date: 'May', title: 'Launch', text: 't' }] },
  compare: { options: [{ name: 'A', pros: ['p'], cons: 'c', facts: { kg: 2 }, pick: true }] },
  cards: { items: [{ title: 'A', url: 'https://a.test', image: 'a.png', meta: 'm' }] },
  media: { src: 'a.png', kind: 'image', items: ['b.png', { url: 'c.png' }] },
  file: { path: 'a.pdf', fileId: 'a'.repeat(64) },
  progress: { label: 'Render', value: 40, status: 'running' },
  tabs: { tabs: [{ label: 'One', content: 'c', blocks: [{ type: 'callout', text: 't' }] }] },
  choice: { question: 'Which?', options: ['A', { label: 'B', value: 'b', hint: 'h' }], multi: true, todo: true },
  form: {
    fields: [
      { name: 'k', label: 'Key', kind: 'secret', value: 'v', domain: 'd' },
      { label: 'S', options: ['a'] },
    ],
  },
  approve: { action: 'Buy', amount: { value: 5, currency: 'usd' }, risk: 'low' },
  checklist: { items: [{ text: 'a', done: true }, 'b'] },
  timer: { label: 'Tea', minutes: 5, repeat: 'daily' },
  record: {
    mode: 'video',
    video: 'a.mp4',
    bullets: ['b'],
    maxSeconds: 9,
    cues: [{ text: 't', start: 0, end: '0:02' }],
  },
  upload: { label: 'Scans', accept: ['.pdf'] },
  confirm: { instructions: 'Pay', confirmLabel: 'Paid' },
  review: { src: 'a.md', options: ['Good'] },
};

const wrongValues = [
  'null',
  'true',
  '0',
  '-1',
  '1e308',
  '""',
  '" "',
  '[]',
  '{}',
  '[null]',
  '[[1]]',
  '[{}]',
  `"${'9'.repeat(305)}m"`,
  '"__proto__"',
  '"constructor"',
  '"toString"',
  '{"toString":1,"valueOf":1}',
  '{"__proto__":{"polluted":1}}',

  '{"constructor":{"prototype":{"polluted":1}}}',
  '{"type":"confirm","text":"t"}',
  `${'['.repeat(70)}${']'.repeat(70)}`,
];
const debris = [
  ...'{}[]",:\'“”„\\#\n\0😀\ud83d',
  '/*',
  '\n```\n',
  '\n```app\n',
  '1e999',
  '"__proto__":',
  '['.repeat(9000),
];

/** The same numbers in every run. */
function seededDice(seed: number) {
  let state = seed;
  const below = (limit: number) => {
    state = (state * 48_271) % 2_147_483_647;
    return state % limit;
  };
  return { below, pick: <T>(list: readonly T[]) => list[below(list.length)]! };
}

function* brokenMessages(count: number): Generator<{ json: string; message: string }> {
  const { below, pick } = seededDice(20_250_101);
  for (let made = 0; made < count; made++) {
    const { type } = pick(blockCatalog);
    const sample = { type, id: 'a', title: 'T', ...samples[type] };
    const json = JSON.stringify(sample, (key, value) => (key && key !== 'type' && below(7) === 0 ? '§' : value))
      .replace(/"§"/g, () => pick(wrongValues))
      .replace(/"\w+":/g, (key) => (below(30) === 0 ? pick(['"__proto__":', '"constructor":', '"text":']) : key));
    let message = `Look:\n\`\`\`ui\n${json}\n\`\`\`\n`;
    for (let cuts = below(3); cuts > 0; cuts--) {
      const at = below(message.length + 1);
      message = message.slice(0, at) + (below(4) === 0 ? '' : pick(debris) + message.slice(at + below(4)));
    }
    yield { json, message };
  }
}

type Check = (value: unknown) => boolean;
const text: Check = (value) => typeof value === 'string';
const filled: Check = (value) => typeof value === 'string' && value !== '';
const flag: Check = (value) => typeof value === 'boolean';
const maybe =
  (check: Check): Check =>
  (value) =>
    value === undefined || check(value);
const listOf =
  (check: Check): Check =>
  (value) =>
    Array.isArray(value) && value.every(check);
const shape =
  (fields: Record<string, Check>): Check =>
  (value) =>
    isPlainObject(value) && Object.entries(fields).every(([key, check]) => check(value[key]));

const byValueType: Record<string, Check> = {
  string: filled,
  number: Number.isFinite,
  boolean: flag,
  'string[]': listOf(filled),
};
const structured: Record<string, Check> = {
  'steps.items': listOf(shape({ title: filled, text: maybe(filled), status: maybe(filled) })),
  'table.columns': listOf(shape({ key: text, label: text, align: maybe(filled) })),
  'table.rows': listOf(listOf(text)),
  'stats.items': listOf(shape({ label: text, value: text, delta: maybe(filled) })),
  'chart.data': listOf(isPlainObject),
  'chart.y': (value) => listOf(text)([value].flat()),
  'timeline.items': listOf(shape({ date: text, title: filled })),
  'compare.options': listOf(shape({ name: filled, pros: maybe(listOf(filled)), facts: maybe(isPlainObject) })),
  'cards.items': listOf(shape({ title: filled, url: maybe(filled), image: maybe(filled) })),
  'media.items': listOf(isPlainObject),
  'progress.value': Number.isFinite,
  'tabs.tabs': listOf(
    shape({ label: filled, blocks: listOf((it) => isSound(it as UiBlock) && !isAskBlock(it as UiBlock)) }),
  ),
  'choice.options': listOf(shape({ label: filled, value: filled })),
  'form.fields': listOf(
    shape({ name: filled, label: filled, kind: (it) => formFieldKinds.some((kind) => kind === it) }),
  ),
  'approve.amount': (it) => filled(it) || shape({ value: Number.isFinite, currency: maybe(filled) })(it),
  'checklist.items': listOf(shape({ text: filled, done: flag })),
  'record.cues': listOf(shape({ text: filled, start: Number.isFinite, end: Number.isFinite })),
};

function isSound(block: UiBlock): boolean {
  return Object.entries(blockSpec(block.type)!.props).every(([name, prop]) => {
    const value: unknown = Reflect.get(block, name);
    if (value === undefined) return !prop.required;
    if (prop.values) return prop.values.some((word) => word === value);
    return (structured[`${block.type}.${name}`] ?? byValueType[prop.type]!)(value);
  });
}

test('broken blocks never throw, never touch a prototype, and give sound blocks or a reason', () => {
  const inherited = Object.getOwnPropertyNames(Object.prototype);
  const survivors = new Set<string>();
  for (const { json, message } of brokenMessages(8000)) {
    const parts = [...splitMessageParts(message), ...splitMessageParts(message, { streaming: true })];
    const results = parts.flatMap((part) => (part.kind === 'ui' ? part.result : []));
    // A to-do's widget arrives as plain JSON, "__proto__" keys and all.
    for (const result of [...results, normalizeBlock(JSON.parse(json))]) {
      expect(result.ok ? isSound(result.block) : filled(result.error), message).toBe(true);
      if (!result.ok) continue;
      // No Infinity, no undefined, no foreign prototype: the block is the same after it was stored.
      expect(
        JSON.stringify(result.block, (_, value) => (isStorable(value) ? value : '§')),
        message,
      ).not.toContain('§');
      expect(answerText(result.block, JSON.parse(json))).not.toBe('');
      survivors.add(result.block.type);
    }
    for (const line of blockErrorLines(message))
      expect(line).toMatch(/^\[ui-(?:note block .+\]$|error block .+\] I send that block again)/s);
  }
  expect(survivors.size).toBe(blockCatalog.length);
  expect(Object.getOwnPropertyNames(Object.prototype)).toEqual(inherited);
});

function isStorable(value: unknown): boolean {
  if (isPlainObject(value)) return Object.getPrototypeOf(value) === Object.prototype;
  return typeof value === 'number' ? Number.isFinite(value) : value !== undefined;
}

// Each reader takes milliseconds over a megabyte; a pattern that starts over at every position takes many minutes.
// The limit is there only to end such a hang, which the test runner cannot interrupt.
test.each([' ', '-', '1', '1 ', ',111', '~', 'a="', 'type ', 'id:', '<chat', '⟦?', '/*', '1h'])(
  'a megabyte of %j is read in one pass',
  (unit) => {
    const run = unit.repeat(1_000_000 / unit.length);
    const read = () => {
      for (const text of [`${run}!`, `a${run}!`, `1${run}\``]) {
        blockErrorLines(`${text}\n\`\`\`app ${text}\n\`\`\`\n\`\`\`ui\n{type:"form",${text}`);
        readDictationMarks(`${text}⟦?a|${text}|${text}⟧`);
        normalizeBlock({ type: text });
        normalizeBlock({ type: 'progress', id: text, value: text });
        normalizeBlock({ type: 'approve', amount: text });
        normalizeBlock({ type: 'timer', duration: text });
        normalizeBlock({ type: 'choice', options: text });
        normalizeBlock({ type: 'checklist', items: text });
        normalizeBlock({ type: 'record', cues: [{ text: 't', start: text }] });
      }
    };
    expect(() => runInNewContext('read()', { read }, { timeout: 60_000 })).not.toThrow();
  },
  70_000,
);
