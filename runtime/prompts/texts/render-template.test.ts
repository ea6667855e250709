import { expect, test } from 'vitest';
import { renderTemplate } from './render-template.ts';

test.each([
  ['Hi{{#name}} {{name}}{{/name}}{{#blank}} x{{/blank}}{{^blank}}!{{/blank}}', 'Hi Ada!'],
  ['a\n{{blank}}\nLabel: {{missing}}\n{{#blank}}\nb\n{{/blank}}\nc', 'a\nLabel:\nc'],
  ['a\n\n{{#name}}\n{{^missing}}b{{/missing}}\n{{/name}}\n\nc', 'a\n\nb\n\nc'],
  ['{{tricky}} {{ name }} {{Name}} {{#name}} {{constructor}}', '{{name}} $& {{ name }} {{Name}} {{#name}}'],
])('%j', (template, text) => {
  expect(renderTemplate(template, { name: 'Ada', blank: ' ', tricky: '{{name}} $&' })).toBe(text);
});
