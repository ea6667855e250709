import type { JsonObject } from '../../../common/json.ts';
import type { SideTab } from '../session/side-tab.ts';

/** Nothing where the command makes the page, or the server it leads to, ask something: that is answered later. */
export async function untilAnswered(tab: SideTab, answer: Promise<JsonObject>): Promise<JsonObject | undefined> {
  const web = tab.cdp.tab;
  const { signIn: before } = web.state;
  let stop = () => {};
  const asked = new Promise<undefined>((resolve) => {
    stop = tab.onEvent(() => {
      const { signIn } = web.state;
      if (tab.dialog || (signIn && signIn !== before)) resolve(undefined);
    });
  });
  return Promise.race([answer, asked]).finally(stop);
}
