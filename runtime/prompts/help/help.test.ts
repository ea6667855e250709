import { expect, test } from 'vitest';
import { blockCatalog } from '../../../common/blocks/catalog/block-catalog.ts';
import { uiBlocksOf } from '../../../common/blocks/message/message-blocks.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { richAnswersSection } from './rich-answers-section.ts';
import { richAnswerGuide } from './ui-help-tool.ts';

test('a local model without the help tool is told of the simplest blocks; others get a pointer', () => {
  expect(richAnswersSection({ tier: 'lite' })).toMatch(
    /```mermaid flowchart or .* display: callout, steps, table; quick replies .*: choice, record, confirm\.$/,
  );
  expect(richAnswersSection({ helpTool: 'ui__help' })).toMatch(
    /\(table, chart, steps, .* ui__help "blocks" .* mini-tool\.$/,
  );
});

test('ui.help explains a topic however it is written, and lists them all for an unknown one', async () => {
  const { services, ben } = await testCompany();
  const help = async (topic: string) => (await toolsOf(services, ben)('ui.help', { topic })).text;
  expect(await help(' Chart ')).toMatch(/^## chart \(display\)\n.*Max 2000 points.*Example:\n```ui\n.*\n```$/s);
  expect(await help('approve')).toContain('I ask a yes/no with a choice block');
  expect(await help('blocks')).not.toContain('approve');
  expect(await help('nope')).toMatch(/^Unknown topic "nope"\. Topics: blocks, app, mermaid, .*approve/);
});

test('every example of the guide is a block that the chat can read', () => {
  const guides = ['blocks', ...blockCatalog.map(({ type }) => type)].map(richAnswerGuide).join('\n');
  const examples = guides.match(/^```ui\n.*\n```$/gm) ?? [];
  expect(examples.map((example) => uiBlocksOf(example).length)).toEqual(Array(9).fill(1));
});
