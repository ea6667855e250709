import { expect, test } from 'vitest';
import { renderSectionsOnly, renderTemplate } from './render-template.ts';

test.each([
  ['Hi{{#name}} {{name}}{{/name}}{{#blank}} x{{/blank}}{{^blank}}!{{/blank}}', 'Hi Ada!'],
  ['a\n{{blank}}\nLabel: {{missing}}\n{{#blank}}\nb\n{{/blank}}\nc', 'a\nLabel:\nc'],
  ['a\n\n{{#name}}\n{{^missing}}b{{/missing}}\n{{/name}}\n\nc', 'a\n\nb\n\nc'],
  ['{{tricky}} {{ name }} {{Name}} {{#name}} {{constructor}}', '{{name}} $& {{ name }} {{Name}} {{#name}}'],
])('%j', (template, text) => {
  expect(renderTemplate(template, { name: 'Ada', blank: ' ', tricky: '{{name}} $&' })).toBe(text);
});

test('for editing, only the named sections are decided', () => {
  const template = '{{#name}}{{#leads}}lead {{name}}{{/leads}}{{/name}}  \n{{#trust}}\nno\n{{/trust}}\nend\n';
  expect(renderSectionsOnly(template, { leads: 'yes', trust: '' })).toBe('{{#name}}lead {{name}}{{/name}}  \nend\n');
});
