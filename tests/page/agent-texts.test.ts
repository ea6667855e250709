import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { colleagueToken } from '../support/colleague.ts';
import { seriousProblems } from './accessibility.ts';
import { openAgentPages } from './agent-pages.ts';
import { newProfile, signInAddress } from './browser.ts';
import { firstChat, launchSetUpRuntime } from './chat-page.ts';
import { FaultyLink } from './faulty-link.ts';
import { keys } from './hands.ts';

test('"From you" follows its file, but never over what the person is typing', async () => {
  const { runtime, page, link, open, agentId } = await openAgentPages();
  const { folder } = await runtime.call('agents.core', { agentId });
  const file = join(folder!, 'HUMAN.md');
  const field = page.getByRole('textbox', { name: 'From you' });
  writeFileSync(file, 'Be brief.');
  await expect.poll(() => field.inputValue()).toBe('Be brief.');

  await field.fill('Be brief.  ');
  await field.blur();
  await field.fill('Be brief and kind.');
  writeFileSync(file, 'Written by the agent.');
  await page.getByText('This text was changed while you were typing.').waitFor();
  expect(await field.inputValue()).toBe('Be brief and kind.');
  expect(link.sent('agents.setHuman')).toEqual([]);

  link.refuse = ({ method }) => (method === 'agents.setHuman' ? { code: 'internal', message: 'No room.' } : undefined);
  await field.blur();
  await page.getByText('Could not save the text').waitFor();
  expect(await field.inputValue()).toBe('Be brief and kind.');

  link.refuse = () => undefined;
  await field.focus();
  await open('/chats');
  const both = 'Written by the agent.\nBe brief and kind.\n';
  await expect.poll(() => readFileSync(file, 'utf8')).toBe(both);
});

test('by keyboard, a text of the prompt is changed for one agent and taken back; typing in another outlives both', async () => {
  const { runtime, page, button, name, agentId } = await openAgentPages();
  await keys.press(button('Open the system prompt'));
  const row = (title: string) => page.locator('.setting', { has: page.getByRole('textbox', { name: title }) });
  const [how, role] = [row('How I work'), row('SYSTEM.md')];
  const standard = await how.getByRole('textbox').inputValue();
  await role.getByRole('textbox').fill('Half a thought');
  await runtime.call('agents.setText', { agentId, id: 'system', text: 'Rewritten meanwhile' });
  await role.getByText('This text was changed while you were typing. Saving replaces that change.').waitFor();
  // It stands there to be compared.
  await role.getByText('Rewritten meanwhile').waitFor();

  await how.getByRole('textbox').fill('# Slowly\nI take my time.');
  await keys.press(how.getByRole('button', { name: `Save for ${name}` }));
  await how.getByText(`Only ${name}`).waitFor();
  expect(JSON.stringify((await runtime.call('agents.prompt', { agentId })).parts)).toContain('I take my time.');
  expect(await seriousProblems(page)).toEqual([]);

  await keys.press(how.getByRole('button', { name: "Back to the company's text" }));
  await keys.press(how.getByRole('button', { name: 'Yes, go back' }));
  await expect.poll(() => how.getByRole('textbox').inputValue()).toBe(standard);
  expect(await role.getByRole('textbox').inputValue()).toBe('Half a thought');
  await keys.press(role.getByRole('button', { name: 'Discard changes' }));
  expect(await role.getByRole('textbox').inputValue()).toContain('Rewritten meanwhile');

  const lines = await role.getByRole('textbox').inputValue();
  await role.getByRole('textbox').fill(`${lines}\n\nI sell cups.`);
  await runtime.call('agents.setText', { agentId, id: 'system', text: `I am Ada.\n\n${lines}` });
  await role.getByText('Saving keeps both changes.').waitFor();
  await keys.press(role.getByRole('button', { name: `Save for ${name}` }));
  await expect.poll(() => role.getByRole('textbox').inputValue()).toBe(`I am Ada.\n\n${lines}\n\nI sell cups.`);
});

test('a member sees of an agent, and of the settings, only what they may ask for', async () => {
  const runtime = await launchSetUpRuntime();
  const { agentId } = await firstChat(runtime);
  const { id } = await runtime.call('people.save', { name: 'Max', scopes: { spaces: 'all' } });
  const agent = await runtime.call('agents.create', { name: 'Scout' });
  const profile = await newProfile();
  const link = await FaultyLink.into(profile);
  const page = await profile.newPage();
  await page.goto(signInAddress({ url: runtime.url, token: colleagueToken(runtime, id) }, `/team/${agent.id}/work`));
  await page.getByRole('region', { name: 'Model' }).waitFor();
  expect(await page.getByText(/Show work|From you|System prompt|Activity log/).count()).toBe(0);
  for (const route of [`/team/${agentId}/prompt`, '/settings/skills', '/settings/scheduled']) {
    await page.evaluate((hash) => void (location.hash = hash), route);
    expect(await seriousProblems(page)).toEqual([]);
  }
  expect(link.refusedByRuntime).toEqual([]);
});
