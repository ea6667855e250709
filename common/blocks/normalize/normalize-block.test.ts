import { expect, test } from 'vitest';
import { parseLenientJson } from '../json/parse-lenient-json.ts';
import { newBlock, normalizeBlock } from './normalize-block.ts';
import { leftOutText } from './normalizer.ts';

const fileId = 'ab'.repeat(32);
const normalized = (written: string) => normalizeBlock(parseLenientJson(written)[0]);
const times = <T>(length: number, make: (n: number) => T) => Array.from({ length }, (_, n) => make(n));
const option = (label: string) => ({ label, value: label });
const info = (text: string) => ({ type: 'callout', tone: 'info', text });
const cue = (start: string, end: string) => `{text: "t", start: ${start}, end: ${end}}`;

test.each<[written: string, block: object, warnings?: string[]]>([
  [
    '{component: "Alert", message: "Hot", id: "Render Video #2!", why: "x"}',
    { type: 'callout', id: 'render-video-2', tone: 'warning', text: 'Hot' },
  ],
  ['{type: "note", tone: "ERROR", text: ["a", {}, 2]}', { type: 'callout', tone: 'danger', text: 'a\n2' }],
  ['{type: "Flowchart", description: "A to B"}', info('A to B'), ['use ```mermaid for diagrams']],
  [
    '{type: "plan", steps: ["Cut", {text: "Mix", done: true}, {title: "Bake", detail: "hot", status: "In progress"}, {}]}',
    {
      type: 'steps',
      items: [{ title: 'Cut' }, { title: 'Mix', status: 'done' }, { title: 'Bake', text: 'hot', status: 'active' }],
    },
  ],
  [
    '{type: "table", headers: ["A", {key: "toString", align: "right"}], data: [[1, null, 3], {x: [1], y: true}, {A: 0}]}',
    {
      type: 'table',
      columns: [
        { key: 'A', label: 'A' },
        { key: 'toString', label: 'toString', align: 'right' },
      ],
      rows: [
        ['1', ''],
        ['[1]', 'true'],
        ['0', ''],
      ],
    },
  ],
  [
    '{type: "tables", rows: [{name: "Ada", age: 36}, {age: 41}]}',
    {
      type: 'table',
      columns: [
        { key: 'name', label: 'name' },
        { key: 'age', label: 'age' },
      ],
      rows: [
        ['Ada', '36'],
        ['', '41'],
      ],
    },
  ],
  ['{type: "table", rows: ["a", "b"]}', { type: 'table', columns: [{ key: 'c0', label: '' }], rows: [['a'], ['b']] }],
  [
    '{type: "kpi", kpis: [{name: "MRR", v: 12, change: -3}, {value: "9", delta: "+1", trend: "Flat"}, {hint: "x"}]}',
    {
      type: 'stats',
      items: [
        { label: 'MRR', value: '12', delta: '-3', trend: 'down' },
        { label: '', value: '9', delta: '+1', trend: 'flat' },
      ],
    },
  ],
  [
    '{type: "chart", kind: "Pie", points: [{month: "Jan", visits: "n/a", note: "x"}, {month: "Feb", visits: "1,234,567"}]}',
    {
      type: 'chart',
      kind: 'donut',
      x: 'month',
      y: 'visits',
      data: [
        { month: 'Jan', visits: null, note: 'x' },
        { month: 'Feb', visits: 1_234_567 },
      ],
    },
  ],
  [
    '{type: "chart", kind: "line", data: [{day: "1 May", sold: "1,250"}, {day: "2 May", sold: 980}, {day: "3 May", sold: "1200 EUR"}]}',
    {
      type: 'chart',
      kind: 'line',
      x: 'day',
      y: 'sold',
      data: [
        { day: '1 May', sold: '1,250' },
        { day: '2 May', sold: 980 },
        { day: '3 May', sold: '1200 EUR' },
      ],
    },
  ],
  [
    '{type: "chart", kind: "dots", data: {a: "1.5", b: "2k"}, y: ["b", "c", "__proto__"], stacked: "nein"}',
    { type: 'chart', kind: 'scatter', x: 'a', y: ['b', 'c'], data: [{ a: 1.5, b: 2000, c: null }], stacked: false },
  ],
  [
    '{type: "timeline", events: ["Start", {when: 2025, event: "Launch"}]}',
    {
      type: 'timeline',
      items: [
        { date: '', title: 'Start' },
        { date: '2025', title: 'Launch' },
      ],
    },
  ],
  [
    '{type: "compare", items: [{title: "A", pros: "cheap", cons: [], facts: {kg: 2}, recommended: "yes"}]}',
    { type: 'compare', options: [{ name: 'A', pros: ['cheap'], facts: { kg: '2' }, pick: true }] },
  ],
  [
    '{type: "links", links: [{url: "https://a.test"}, {text: "x"}]}',
    { type: 'cards', items: [{ title: 'https://a.test', url: 'https://a.test' }] },
  ],
  [`{type: "image", fileId: "${fileId.toUpperCase()}"}`, { type: 'media', kind: 'image', src: fileId, fileId }],
  [`{type: "media", url: "a.png", fileId: "${fileId}"}`, { type: 'media', src: 'a.png', fileId }],
  [
    `{type: "file", src: "a.pdf", fileId: "${fileId.slice(1)}"}`,
    { type: 'file', path: 'a.pdf' },
    ['dropped invalid "fileId"'],
  ],
  [
    '{type: "status", text: "Render", value: "40%", status: "skipped"}',
    { type: 'progress', label: 'Render', value: 0.4 },
    ['"status" must be one of running|blocked|done|failed'],
  ],
  // One word means what its own list has for it.
  ['{type: "progress", label: "x", status: "error"}', { type: 'progress', label: 'x', status: 'failed' }],
  ['{type: "progress", label: "x", status: "success"}', { type: 'progress', label: 'x', status: 'done' }],
  ['{type: "progress", label: "x", status: "waiting"}', { type: 'progress', label: 'x', status: 'blocked' }],
  [
    '{type: "steps", items: [{title: "a", status: "Success"}, {title: "b", status: "ongoing"}, {title: "c", status: "upcoming"}, {title: "d", status: "blocked"}]}',
    {
      type: 'steps',
      items: [
        { title: 'a', status: 'done' },
        { title: 'b', status: 'active' },
        { title: 'c', status: 'todo' },
        { title: 'd', status: 'failed' },
      ],
    },
  ],
  [
    '{type: "checklist", items: [{text: "a", status: "done"}]}',
    { type: 'checklist', items: [{ text: 'a', done: true }] },
  ],
  [
    '{type: "table", columns: ["What", "Euro"], rows: [["Stand", 190]], total: ["Sum", 190], footer: "without tax", icon: "cart"}',
    {
      type: 'table',
      columns: [
        { key: 'What', label: 'What' },
        { key: 'Euro', label: 'Euro' },
      ],
      rows: [
        ['Stand', '190'],
        ['Sum', '190'],
      ],
    },
    ['"footer" is not shown'],
  ],
  ['{type: "progress", label: "x", value: "1 of 4"}', { type: 'progress', label: 'x', value: 0.25 }],
  ['{type: "progress", label: "x", value: "half"}', { type: 'progress', label: 'x' }, ['dropped invalid "value"']],
  ['{type: "progress", label: "x", value: 150}', { type: 'progress', label: 'x', value: 1 }],
  [
    '{type: "tabs", items: [{name: "One", content: "Hi", blocks: [{type: "note", text: "n"}, {type: "poll"}]}, {text: "x"}]}',
    {
      type: 'tabs',
      tabs: [
        {
          label: 'One',
          blocks: [
            info('Hi'),
            info('n'),
            { type: 'callout', tone: 'warning', text: "Couldn't display: choice cannot be nested inside tabs" },
          ],
        },
      ],
    },
  ],
  [
    '{type: "Yes-No", action: "Ship?", todo: "maybe", priority: "URGENT", important: 0, accessRequestId: "forged"}',
    { type: 'choice', question: 'Ship?', options: [option('Yes'), option('No')], todo: true, priority: 'high' },
  ],
  [
    '{kind: "buttons", prompt: "Which?", buttons: "A | B,\\n"}',
    { type: 'choice', question: 'Which?', options: [option('A'), option('B')] },
  ],
  [
    '{type: "choice", question: "Days?", options: ["Mon", "Tue"], multiple: true}',
    { type: 'choice', question: 'Days?', options: [option('Mon'), option('Tue')], multi: true },
  ],
  [
    '{type: "choice", question: "Pay?", options: [{label: "Yes", value: "No"}, "No"]}',
    { type: 'choice', question: 'Pay?', options: [option('Yes'), option('No')] },
  ],
  [
    '{type: "choice", question: {text: "Q"}, options: [{text: "Blue", value: 1, description: "d"}, 2, null], multi: "?"}',
    { type: 'choice', question: 'Q', options: [{ label: 'Blue', value: '1', hint: 'd' }, option('2')] },
    ['dropped invalid "multi"'],
  ],
  [
    '{type: "form", inputs: [{label: "API key", type: "password", value: "x", site: "a.test"}, {name: "Size", kind: "dropdown", options: [{value: "S"}, 2], default: 2, required: "ja"}]}',
    {
      type: 'form',
      fields: [
        { name: 'api-key', label: 'API key', kind: 'secret', domain: 'a.test' },
        { name: 'size', label: 'Size', kind: 'select', options: ['S', '2'], required: true, value: 2 },
      ],
    },
  ],
  [
    '{type: "form", fields: [{label: "Size", options: "S"}, {label: "Colour", options: ["Red"]}, {label: "Day", type: "multiselect", options: ["Mon"]}]}',
    {
      type: 'form',
      fields: [
        { name: 'size', label: 'Size', kind: 'text' },
        { name: 'colour', label: 'Colour', kind: 'select', options: ['Red'] },
        { name: 'day', label: 'Day', kind: 'select', options: ['Mon'] },
      ],
    },
    ['"Day" is a select, which takes one option: no field is a "multiselect"'],
  ],
  [
    '{type: "form", fields: ["Имя", "Город", "block-2"]}',
    {
      type: 'form',
      fields: [
        { name: 'block', label: 'Имя', kind: 'text' },
        { name: 'block-3', label: 'Город', kind: 'text' },
        { name: 'block-2', label: 'block-2', kind: 'text' },
      ],
    },
  ],
  ['{type: "approve", summary: "Buy", price: "€12,50"}', { type: 'approve', action: 'Buy', amount: '€12,50' }],
  [
    '{type: "todos", tasks: [{label: "a", checked: "y"}, "b"]}',
    {
      type: 'checklist',
      items: [
        { text: 'a', done: true },
        { text: 'b', done: false },
      ],
    },
  ],
  [
    '{type: "reminder", text: "Tea", minutes: 5, repeat: "Every day"}',
    { type: 'timer', label: 'Tea', duration: '5m', repeat: 'daily' },
  ],
  [
    '{type: "recorder", script: "Hi", maxSeconds: 0, bullets: {label: "b"}}',
    { type: 'record', mode: 'video', script: 'Hi', bullets: ['b'] },
  ],
  [
    `{type: "video", video_path: "a.mp4", lines: [${cue('0', '"0:01,3"')}, ${cue('1', '2')}]}`,
    {
      type: 'record',
      mode: 'audio',
      video: 'a.mp4',
      cues: [
        { text: 't', start: 0, end: 1.3 },
        { text: 't', start: 1, end: 2 },
      ],
    },
  ],
  ['{type: "filedrop", accept: ".pdf"}', { type: 'upload', label: 'Files', accept: ['.pdf'] }],
  ['{type: "upload", question: "Which plan?"}', { type: 'upload', label: 'Which plan?' }],
  [
    '{type: "checklist", question: "What is packed?", items: ["Tent"]}',
    { type: 'checklist', title: 'What is packed?', items: [{ text: 'Tent', done: false }] },
  ],
  [
    '{type: "form", question: "Where do you sit?", fields: ["Row"]}',
    { type: 'form', title: 'Where do you sit?', fields: [{ name: 'row', label: 'Row', kind: 'text' }] },
  ],
  ['{type: "record", question: "Who are you?"}', { type: 'record', mode: 'audio', instructions: 'Who are you?' }],
  ['{type: "confirm", title: "Pay", todo: "off"}', { type: 'confirm', title: 'Pay', instructions: 'Pay', todo: false }],
  ['{type: "review", path: "a.md"}', { type: 'review', src: 'a.md' }],
  ['{type: "progress", label: "Tax", status: "In progress"}', { type: 'progress', label: 'Tax', status: 'running' }],
])('reads %s', (written, block, warnings = []) => {
  const result = normalized(written);
  expect({ ...result, warnings: result.ok && result.warnings.map(({ text }) => text) }).toStrictEqual({
    ok: true,
    block,
    warnings,
  });
});

test.each<[written: string, error: string, ask?: true]>([
  ['"callout"', 'a ui block must be a JSON object with "type"'],
  ['{kind: "bar", type: 5}', 'missing "type"'],
  ['{type: "videos", kind: "chart"}', 'unknown type "videos"'],
  ['{type: "constructor"}', 'unknown type "constructor"'],
  ['{type: "callout", text: " "}', '"text" missing in callout'],
  ['{type: "table", rows: [[1, 2]]}', '"columns" missing in table'],
  ['{type: "chart", data: [{a: "x", day: "01.02.2025"}]}', '"y" missing in chart'],
  ['{type: "media", items: [{caption: "x"}]}', '"src" missing in media'],
  ['{type: "file"}', '"path" missing in file'],
  ['{type: "question", question: "Go?"}', '"options" missing in choice', true],
  ['{type: "timer", label: "x", duration: "soon"}', '"duration" unreadable in timer', true],
  ['{type: "timer", label: "x", minutes: {toString: 1}}', '"duration" unreadable in timer', true],
  [`{type: "record", cues: [${cue('0', '1')}]}`, '"video" missing for the "cues" in record', true],
  [`{type: "record", video: "v", cues: [${cue('2', '1')}]}`, 'cue 1 must start before it ends in record', true],
  [
    `{type: "record", video: "v", cues: [${cue('0', '2')}, ${cue('1.6', '3')}]}`,
    'cue 2 starts more than 0.3 s before the one before it ends in record',
    true,
  ],
])('refuses %s', (written, error, ask) => {
  expect(normalized(written)).toMatchObject({ ok: false, error, ask: ask ?? false });
});

test('a checklist written as text loses its markers and nothing else', () => {
  const kept = ['X-ray appointment', '100 g flour', '2.5 kg sugar', '-5 °C test', '**Now** go', '[x](https://a.test)'];
  const items = ['- [x] Buy milk', '2. Call the bank', ' * [ ] xylophone', '3) 4 eggs', '-', ...kept].join('\r\n');
  const texts = ['Buy milk', 'Call the bank', 'xylophone', '4 eggs', ...kept];
  expect(normalizeBlock({ type: 'checklist', items })).toMatchObject({
    block: { items: texts.map((text) => ({ text })) },
  });
});

test.each([
  [
    { type: 'table', rows: times(250, (n) => ({ n })) },
    { rows: { length: 200 }, truncated: 250 },
    'only 200 of 250 rows are shown: a file holds them all',
  ],
  [
    { type: 'table', columns: times(9000, String), rows: [[]] },
    { rows: [{ length: 100 }] },
    'only 100 of 9000 columns are shown: the others go into another block',
  ],
  [
    { type: 'chart', data: times(2001, (y) => ({ x: 'a', y })) },
    { data: { length: 2000 } },
    'only 2000 of 2001 points are shown: the others go into another block',
  ],
  [
    { type: 'chart', data: ['a'], y: times(9000, String) },
    { y: { length: 50 } },
    'only 50 of 9000 series are shown: the others go into another block',
  ],
  [
    { type: 'choice', question: 'q', options: times(10, String) },
    { options: { length: 8 } },
    'only 8 of 10 options are shown: a form with a select field takes them all',
  ],
  [
    { type: 'tabs', tabs: [{ label: 'a', block: { type: 'cards', items: times(15, String) } }] },
    { tabs: [{ blocks: [{ items: { length: 12 } }] }] },
    'only 12 of 15 cards are shown: the others go into another block',
  ],
])('long data is cut, and the agent hears of the rest, case %#', (written, block, warning) => {
  expect(normalizeBlock(written)).toMatchObject({ block, warnings: [{ text: warning }] });
});

test('plain JSON nested beyond any stack is refused', () => {
  const tabs = `${'{"type":"tabs","tabs":[{"label":"a","block":'.repeat(5000)}1${'}]}'.repeat(5000)}`;
  expect(normalizeBlock(JSON.parse(tabs))).toMatchObject({ error: 'nesting too deep in tabs' });
});

/** A value is new, a property or a whole kind. */
test.each<[written: string, block: object, shown: string]>([
  [
    '{type: "timer", label: "Rent", at: "2027-02-01T09:00", repeat: "monthly"}',
    { type: 'timer', label: 'Rent', at: '2027-02-01T09:00' },
    'Not known here: repeat "monthly".',
  ],
  [
    '{type: "timer", label: "Rent", at: "9:00", repeat: {months: 2}}',
    { type: 'timer', label: 'Rent', at: '9:00' },
    'Not known here: repeat.',
  ],
  [
    '{type: "approve", action: "Buy", risk: "grave"}',
    { type: 'approve', action: 'Buy' },
    'Not known here: risk "grave".',
  ],
  [
    '{type: "tabs", tabs: [{label: "A", blocks: [{type: "steps", items: [{title: "Bake", status: "skipped"}]}]}]}',
    { type: 'tabs', tabs: [{ label: 'A', blocks: [{ type: 'steps', items: [{ title: 'Bake' }] }] }] },
    'Not known here: status "skipped".',
  ],
  ['{type: "callout", text: "Hi", tone: "festive", sound: "bell"}', info('Hi'), ''],
  [
    '{type: "tabs", tabs: [{label: "A", blocks: [{type: "map", place: "Berlin"}, {type: "callout", text: "Hi"}]}]}',
    {
      type: 'tabs',
      tabs: [
        {
          label: 'A',
          blocks: [{ type: 'callout', tone: 'warning', text: 'Couldn\'t display: unknown type "map"' }, info('Hi')],
        },
      ],
    },
    '',
  ],
  ['{type: "timer", label: "Tea", at: "9:00", repeat: "never"}', { type: 'timer', label: 'Tea', at: '9:00' }, ''],
])('of a later version, %s is read as far as it is known', (written, block, shown) => {
  const result = normalized(written);
  expect(result.ok && result.block).toStrictEqual(block);
  expect(result.ok && leftOutText(result.warnings)).toBe(shown);
});

test('a new block is refused where a stored one would do something else than was written', () => {
  const timer = { type: 'timer', label: 'Rent', at: '9:00' };
  const error = '"repeat" must be one of daily|weekdays|weekly in timer';
  expect(newBlock({ ...timer, repeat: 'monthly' })).toEqual({ ok: false, error, type: 'timer', ask: true });
  for (const repeat of ['once', '', false]) {
    expect(newBlock({ ...timer, repeat, camera: 'top' })).toStrictEqual({ ok: true, block: timer, warnings: [] });
  }
});
