import type { Locator } from 'playwright-core';
import { newProfile, openPage, signInAddress } from '../page/browser.ts';
import type { Hand } from '../page/hands.ts';
import { launchRuntime } from '../support/runtime.ts';

/** A new company and its page, in one hand. The person reaches everything by what stands on the screen. */
export async function companyInHand(hand: Hand, env: Record<string, string>) {
  let runtime = await launchRuntime({ fake: false, env });
  const page = await openPage(runtime, { profile: await newProfile(hand.screen) });
  const button = (name: string | RegExp, within: Pick<Locator, 'getByRole'> = page) =>
    within.getByRole('button', { name, exact: true });
  const region = (name: string) => page.getByRole('region', { name, exact: true });
  const open = (route: string) => page.evaluate((hash) => void (location.hash = hash), route);
  const reads = (text: string) => page.getByRole('log').getByText(text).waitFor();
  let chat = '';

  return {
    page,
    button,
    region,
    open,
    reads,
    runtime: () => runtime,
    field: (name: string) => page.getByRole('textbox', { name, exact: true }),
    press: (name: string | RegExp, within?: Locator) => hand.press(button(name, within)),
    tap: hand.press,
    /** Takes the chat that is open for the one where the person talks. */
    stayInThisChat(): void {
      chat = new URL(page.url()).hash.slice(1);
    },
    /** Writes into that chat, and waits for the answer when there is one to come. */
    async say(text: string, answer?: string): Promise<void> {
      await open(chat);
      await page.getByRole('textbox', { name: /^Message / }).fill(text);
      await hand.press(button('Send', page.locator('.composer')));
      if (answer) await reads(answer);
    },
    backToChat: () => open(chat),
    /** Answers what waits on the tasks page. */
    async answer(choice: string): Promise<void> {
      await open('/tasks');
      await hand.press(region('Needs you').getByRole('button', { name: choice }));
    },
    /** Starts the company again and opens the chat, by the address that the start prints. */
    async startAgain(more?: Record<string, string>): Promise<void> {
      const { data, port } = runtime;
      runtime = await launchRuntime({ data, port, fake: false, env: { ...env, ...more } });
      await page.goto(signInAddress(runtime, chat));
    },
  };
}
