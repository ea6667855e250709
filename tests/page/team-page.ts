import type { BrowserContextOptions } from 'playwright-core';
import { colleagueToken } from '../support/colleague.ts';
import { newProfile, signInAddress } from './browser.ts';
import { launchSetUpRuntime } from './chat-page.ts';
import { FaultyLink } from './faulty-link.ts';

/** Tom reports to Vera, and she to Scout. Max is a colleague, as whom the page is opened when a role is given. */
export async function openTeam({ screen, as }: { screen?: BrowserContextOptions; as?: 'member' | 'ceo' } = {}) {
  const runtime = await launchSetUpRuntime();
  const hire = async (name: string, managerId?: string) =>
    (await runtime.call('agents.create', { name, role: 'Writer', managerId, instructions: 'Write well.' })).id;
  const scout = await hire('Scout');
  const vera = await hire('Vera', scout);
  const tom = await hire('Tom', vera);
  const { id: max } = await runtime.call('people.save', {
    name: 'Max',
    title: 'Design lead',
    role: as,
    scopes: { spaces: 'all' },
  });
  const profile = await newProfile(screen);
  const link = await FaultyLink.into(profile);
  const page = await profile.newPage();
  await page.goto(
    signInAddress({ url: runtime.url, token: as ? colleagueToken(runtime, max) : runtime.token }, '/team'),
  );
  const row = (name: string) => page.locator('.team-row-link', { has: page.getByText(name, { exact: true }) });
  await row('Scout').waitFor();
  return {
    runtime,
    page,
    link,
    scout,
    vera,
    tom,
    max,
    row,
    button: (name: string | RegExp) => page.getByRole('button', { name, exact: true }),
    item: (name: string) => page.getByRole('menuitem', { name, exact: true }),
    field: (name: string) => page.getByRole('textbox', { name, exact: true }),
    stored: (id: string) => runtime.call('agents.get', { id }),
    goTo: (path: string) => page.evaluate((hash) => void (location.hash = hash), `#/team${path}`),
  };
}
