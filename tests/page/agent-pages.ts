import type { BrowserContextOptions } from 'playwright-core';
import { talkToModel } from '../support/talk-to-model.ts';
import { newProfile, openPage } from './browser.ts';
import { FaultyLink } from './faulty-link.ts';

/** The first agent's company in the page, with the test playing its model. `open` goes to a route. */
export async function openAgentPages(screen?: BrowserContextOptions) {
  const company = await talkToModel();
  const { runtime, agentId } = company;
  await runtime.call('settings.update', { onboarding: { step: 'done' } });
  const profile = await newProfile(screen);
  const link = await FaultyLink.into(profile);
  const page = await openPage(runtime, { route: `/team/${agentId}`, profile });
  await page.getByRole('region', { name: 'From you' }).waitFor();
  return {
    ...company,
    page,
    link,
    name: (await runtime.call('agents.get', { id: agentId })).name,
    open: (route: string) => page.evaluate((hash) => void (location.hash = hash), route),
    region: (name: string) => page.getByRole('region', { name, exact: true }),
    button: (name: string | RegExp) => page.getByRole('button', { name, exact: true }),
  };
}
