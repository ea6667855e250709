import { expect, it } from 'vitest';
import { parseSettingsText } from '../../../../common/settings/parse-settings-text.ts';
import { applySettingsData } from '../apply-settings-data.ts';
import { buildDefaults } from '../registry/registry.ts';
import { renderSettingsFile, renderSettingsSchema } from './render-settings.ts';

const defaults = buildDefaults('Europe/Berlin');
const context = defaults.profile;
const notJson = { whole: 'settings.json is not valid JSON' };

it.each([
  ['comments and trailing commas', '{ /* a */ "a": [1, 2, /* b */ ], // "c\n }', { data: { a: [1, 2] } }],
  ['marks inside strings', '{"a": "x // \\" /* ,} \\\\", "b": 1}', { data: { a: 'x // " /* ,} \\', b: 1 } }],
  ['only comments', '// a\n/* never closed', { whole: 'settings.json is empty' }],
  ['a comment inside a number', '{"a": 1/**/2}', notJson],
  ['two commas', '{"a": [1,,]}', notJson],
  ['a list', '[]', { whole: 'settings.json is not a JSON object' }],
  ['a megabyte of one string', `{"a": "${'\\n'.repeat(500_000)}`, notJson],
  ['nesting without end', `{"a": ${'['.repeat(100_000)}${']'.repeat(100_000)}}`, notJson],
])('parses %s', (_, text, expected) => {
  expect(parseSettingsText(text)).toEqual(expected);
});

it('writes every setting under its comment, and reads the same settings back', () => {
  const vocabulary = ['a'.repeat(47), 'b'.repeat(46)];
  const settings = { ...defaults, voice: { ...defaults.voice, vocabulary }, calls: { stopWords: ['halt'] } };
  const text = renderSettingsFile(settings, context);
  for (const passage of [
    'Default: Europe/Berlin (this PC)\n    "timezone": "Europe/Berlin",\n',
    `"vocabulary": [\n      "${vocabulary[0]}",\n      "${vocabulary[1]}"\n    ]\n  },\n\n  // Calls – `,
    'urgent calls. Options: display | phone-sound. Default: display\n    "ringNight": "display",\n',
    '"stopWords": ["halt"],\n',
    `    // Port of the Audio Port. From 1024 to 65535 (null = a free port). Default: null
    "audioPortNumber": null,
    // Turn-taking in calls with several agents
    "floor": {
      // on: everyone`,
    '// Decisions – small fast calls: choices, sorting, summaries, compaction. "auto" (the app takes',
  ]) {
    expect(text).toContain(passage);
  }
  const parsed = parseSettingsText(text);
  const applied = 'data' in parsed && applySettingsData(parsed.data, defaults, defaults);
  expect(applied).toEqual({ settings, problems: [], held: new Map(), dropped: [] });
});

it('writes held sections as they were found', () => {
  const held = new Map(Object.entries({ day: 5, calls: { odd: { a: 1 }, audioPort: null }, colour: 'red' }));
  const text = renderSettingsFile(defaults, context, held, new Map([['day', 'day must be an object']]));
  const notApplied = (reason: string) =>
    `// Not applied (${reason}) – the last good values are used until this is fixed.`;
  expect(text).toContain(`  ${notApplied('day must be an object')}\n  "day": 5,\n`);
  expect(text).toMatch(
    /"calls": \{\n {4}\/\/ The Audio Port.*\n {4}"audioPort": null,\n {4}"odd": \{ "a": 1 \}\n {2}\},/,
  );
  expect(text.endsWith(`  },\n\n  ${notApplied('an invalid value')}\n  "colour": "red"\n}\n`)).toBe(true);
});

it('describes the keys in the schema, where null is the default of any', () => {
  const { calls, security, notifications, providers } = JSON.parse(renderSettingsSchema(context)).properties;
  const description = expect.any(String);
  expect(calls.properties.audioPort).toEqual({ description, type: ['boolean', 'null'], default: false });
  expect(calls.properties.audioPortNumber).toMatchObject({ type: ['integer', 'null'], minimum: 1024, default: null });
  expect(calls.properties.floor).toMatchObject({
    type: ['object', 'null'],
    properties: { mode: { enum: ['off', 'on', null] } },
  });
  expect(security.properties.mode.enum).toEqual(['trust', 'secure', null]);
  expect(notifications.properties.pushFor).toMatchObject({ type: ['array', 'null'], uniqueItems: true });
  expect([calls.additionalProperties, providers.additionalProperties.type]).toEqual([false, 'object']);
});
