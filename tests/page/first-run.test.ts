import { expect, test } from 'vitest';
import { launchRuntime } from '../support/runtime.ts';
import { testModelServer } from '../support/test-model-server.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { focusedName, newProfile, openPage, pressKeys, screens } from './browser.ts';
import { button, choose, readablePage } from './models-page.ts';

const wrongKey = 'sk-wrong-9876543210zyxwvutsrqponmlk';

test.each(screens)('from an empty company, past a wrong key, to the first answer: $name', async ({ screen }) => {
  const model = await testModelServer({ respond: () => 'Good morning, Anna.' });
  const runtime = await launchRuntime({ fake: false });
  const page = await openPage(runtime, { profile: await newProfile(screen) });
  async function expectUsable(): Promise<void> {
    expect([...(await seriousProblems(page)), ...(screen.hasTouch ? await smallTouchTargets(page) : [])]).toEqual([]);
  }

  await page.getByText('Welcome to Tamsel').waitFor();
  await expectUsable();
  await page.getByRole('button', { name: /^Set up my team/ }).click();
  await expect.poll(() => button(page, 'Claude plan').isEnabled()).toBe(true);
  expect(await button(page, 'Continue').isDisabled()).toBe(true);

  await button(page, 'API key').click();
  await choose(page, 'Provider', /^Other/);
  await page.getByLabel('URL').fill(`${model.baseUrl}//`);
  const keyField = page.getByLabel('API key', { exact: true });
  await keyField.fill(wrongKey);
  await button(page, 'Test').click();
  const refusal = await page.locator('form .tone-error').textContent();
  expect(refusal).not.toContain(wrongKey);
  await expectUsable();
  await button(page, 'Add').click();
  await page.getByText('Not answering – check the key').waitFor();
  expect(await button(page, 'Continue').isDisabled()).toBe(true);
  await expectUsable();

  await button(page, 'Enter again').click();
  await keyField.fill(model.key!);
  expect(await runtime.call('accounts.list')).toHaveLength(1);
  await button(page, 'Test').click();
  await page.getByText('1 model: fake-model').waitFor();
  await button(page, 'Add').click();
  await page.getByText('Connected', { exact: true }).waitFor();
  await expect.poll(() => runtime.call('accounts.list')).toMatchObject([{ state: 'ok', baseUrl: model.baseUrl }]);
  await keyField.waitFor({ state: 'detached' });
  expect(await readablePage(page)).not.toMatch(new RegExp(`${wrongKey}|${model.key}`));
  await expectUsable();
  await page.getByText('Paid use is not allowed yet').waitFor();
  await button(page, 'Yes').click();
  await page.getByText('Paid use is not allowed yet').waitFor({ state: 'detached' });
  await button(page, 'Continue').click();

  await page.getByRole('textbox', { name: 'Your name' }).fill('Anna Lind');
  await page.getByRole('textbox', { name: 'Company' }).fill('  ');
  await page.getByText('Start needs a company name.').waitFor();
  expect(await button(page, 'Start').isDisabled()).toBe(true);
  await page.getByRole('textbox', { name: 'Company' }).fill(' Studio North');
  await page.getByText(/Your Manager answers with fake.model/i).waitFor();
  await expectUsable();
  await button(page, 'Start').click();
  await page.getByRole('dialog', { name: 'Tour' }).getByText('1 /').waitFor();
  await expectUsable();
  await button(page, 'Skip').click();

  const field = page.getByRole('textbox', { name: /^Message/ });
  if (screen.hasTouch) await field.click();
  await expect.poll(() => field.evaluate((element) => element === document.activeElement)).toBe(true);
  await page.keyboard.type('Hello');
  await button(page, 'Send').click();
  await page.getByRole('log').getByText('Good morning, Anna.').waitFor();
  expect(await runtime.call('settings.get')).toMatchObject({
    profile: { name: 'Anna Lind', company: 'Studio North' },
    security: { mode: 'secure' },
    library: { publish: false },
    onboarding: { step: 'done' },
  });

  await page.goto(`${runtime.url}/#/tasks`);
  await page.getByText('Nothing needs you right now.').waitFor();
});

test('by keyboard alone with a local server, and once more from the palette', async () => {
  const model = await testModelServer({ keys: [] });
  const runtime = await launchRuntime({ fake: false });
  const page = await openPage(runtime);
  async function tabTo(name: RegExp): Promise<void> {
    for (let stops = 0; stops < 30 && !name.test((await focusedName(page)) ?? ''); stops++)
      await pressKeys(page, 'Tab');
    expect(await focusedName(page)).toMatch(name);
  }
  async function press(name: RegExp, then: string): Promise<void> {
    await tabTo(name);
    await pressKeys(page, 'Enter');
    await page.getByText(then).first().waitFor();
  }

  await page.getByText('Welcome to Tamsel').waitFor();
  await press(/^Set up my team/, 'Which AI do you have?');
  await press(/^Local server$/, 'A model server on this PC');
  await tabTo(/^URL$/);
  await page.keyboard.type(model.baseUrl);
  await press(/^URL$/, 'Ollama added');
  expect(await focusedName(page)).toBe('Local server');
  await press(/^Continue$/, 'About you');
  await tabTo(/^Company$/);
  await page.keyboard.type('Studio North');
  await press(/^Back$/, 'Step 1 of 2');
  await press(/^Continue$/, 'About you');
  await tabTo(/^Secure/);
  await pressKeys(page, 'ArrowUp');
  await tabTo(/^Start$/);
  await pressKeys(page, 'Enter');
  await page.waitForURL(/#\/chat\//);
  await page.getByRole('dialog', { name: 'Tour' }).waitFor();
  await pressKeys(page, 'Escape');
  expect(await runtime.call('settings.get')).toMatchObject({ profile: { company: 'Studio North' } });

  await pressKeys(page, 'Control+k');
  await page.keyboard.type('set up team');
  await pressKeys(page, 'Enter');
  await press(/^Start setup$/, 'Step 1 of 2');
  await press(/^Continue$/, 'About you');
  expect(await page.getByRole('radio', { name: /^Trust AI/ }).isChecked()).toBe(true);
});
