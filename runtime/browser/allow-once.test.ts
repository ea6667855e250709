import { expect, onTestFinished, test, vi } from 'vitest';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { testCompany } from '../../tests/support/test-company.ts';
import { webSites } from './browser.test-support.ts';
import { playedWindow } from './person/played-window.test-support.ts';

// "Allow once" for a site opens that host alone, and ends with the turn that it was given for.

const hosts: Record<string, (at: (host: string, path?: string) => string) => string> = {
  'www.search.localhost': (at) => `<title>Search</title><a id="mail" href="${at('mail.search')}">Mail</a>`,
  'mail.search.localhost': () => '<title>Inbox</title><h1>Balance 4711</h1>',
  'shop.localhost': (at) => `<title>Shop</title><h1>Orders of Dana</h1><a id="in" href="${at('login')}">Sign in</a>`,
  'login.localhost': () => '<title>Sign in</title><h1>Code</h1><a id="go" href="/back">Continue</a>',
};

test.each(['own', 'chat'] as const)(
  '%s: a yes opens one host until its turn ends, and a sign-in leads back',
  async (where) => {
    const { services, mara, chat } = await testCompany();
    onTestFinished(() => services.browsers.close());
    const { at: plain, hits } = await webSites((path, { host }) =>
      path === '/back' ? { to: at('shop', '/orders') } : (hosts[host]?.(at) ?? ''),
    );
    const at = (host: string, path?: string) => plain('1', path).replace('127.0.0.1', `${host}.localhost`);
    services.settings.update({ security: { mode: 'secure', web: 'chosen' } });
    const window = where === 'chat' ? playedWindow(services) : undefined;
    const conversationId = chat([mara]);
    const turn = () => {
      const own = toolsOf(services, mara, { conversationId });
      vi.spyOn(services.turns, 'activity').mockReturnValue([{ agentId: mara, runId: own.turn.runId }] as never);
      const call = window?.inChat(own) ?? own;
      /** What the agent reads, once the person has answered the questions about these sites. */
      return async (tool: string, args: object, ...asked: string[]) => {
        let isDone = false;
        const done = call(`browser.${tool}`, { ...args }).finally(() => (isDone = true));
        for (const [site, answer = 'once'] of asked.map((one) => one.split(' '))) {
          const place = () => isDone || services.security.requests()[0]?.place?.value;
          await expect.poll(place, { timeout: 20_000 }).toBe(site);
          services.security.answer(services.security.requests()[0]?.id ?? '', answer as 'once');
        }
        await expect.poll(() => isDone || services.security.requests()[0]?.summary, { timeout: 20_000 }).toBe(true);
        return (await done).text;
      };
    };
    const click = (css: string) => ({ action: 'click', css });

    const first = turn();
    expect(await first('open', { url: at('www.search') }, 'search.localhost')).toContain('Search');
    expect(await first('act', click('#mail'))).toContain('held back the move to mail.search.localhost');
    expect(await first('open', { url: at('mail.search') }, 'mail.search.localhost decline')).not.toContain('4711');
    expect(hits).not.toContain('mail.search.localhost/');
    expect(await first('open', { url: at('shop') }, 'shop.localhost')).toContain('Orders of Dana');
    expect(await first('act', click('#in'))).toContain('held back the move to login.localhost');
    await first('open', { url: at('login') }, 'login.localhost');
    expect(await first('act', click('#go'))).toContain('Orders of Dana');
    expect(await first('act', click('#in'))).toContain('Code');

    // The person has sent the code, and the agent goes on where it was.
    const second = turn();
    expect(await second('tabs', {})).not.toContain('Sign in');
    expect(await second('snapshot', {}, 'login.localhost decline')).not.toContain('Code');
    const third = turn();
    expect(await third('snapshot', {}, 'login.localhost')).toContain('Code');
    const back = await third('act', click('#go'), ...(where === 'own' ? ['shop.localhost'] : []));
    expect(back.includes('Orders of Dana')).toBe(where === 'own');
    expect(await third('snapshot', {}, ...(where === 'own' ? [] : ['shop.localhost']))).toContain('Orders of Dana');
  },
  120_000,
);
