import { attempt } from '../../../common/attempt.ts';
import { is } from '../../../common/fields/is.ts';
import type { SecretInfo } from '../../../common/records/secret.ts';
import { secretHandle } from '../../../common/secrets/secret-handles.ts';
import { registrableDomain, siteHost } from '../../net/sites.ts';
import { otpauthUrl } from '../../security/secrets/totp/totp-key.ts';
import { defineTool } from '../../tools/define-tool.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { errorResult, jsonResult } from '../../tools/tool-result.ts';
import { enterOwnTab } from '../places/enter-own-tab.ts';
import { browserOfTurn, useOf } from '../sessions/whose-browser.ts';
import { isOwnTab, notOpen, storing } from './secret-tools.ts';
import { tabField } from './tool-parts.ts';

export const saveTotpTool = defineTool({
  name: 'browser.save_totp',
  description:
    'Turns on authenticator 2FA for an account and stores its key without my seeing it. It works on the 2FA setup page in my own browser with "enter key manually" open; the handle it returns fills the current code.',
  fields: {
    ...tabField,
    group: is
      .text(64)
      .maybe()
      .about('The matching stored login; default my only login for this site; creates a login when none exists.'),
    replace: is.boolean
      .maybe()
      .about('Updates this stored key for a re-enrollment that I mean to do; needs group. Default false.'),
    name: is.text(120).maybe().about('Name of a new login.'),
  },
  ...storing,
  refusedNow(context, { tab, group, replace }) {
    if (!isOwnTab(context, tab)) return notOpen;
    if (replace && !group) return 'To update an existing 2FA key, name its login group.';
    return group && !namedLogin(context, group) ? 'No stored login with that id (secrets.list shows them).' : undefined;
  },
  describe: () => reversibleEffect('Save the 2FA setup key shown in the browser in a login'),
  async run({ tab, group, replace, name }, context) {
    const { services, agent, status } = context;
    const { secrets, browsers } = services;
    status('saving a 2FA key');
    await enterOwnTab(context, tab);
    const { host, keys } = await browsers.setupKeys(browserOfTurn(services, context), { tab, use: useOf(context) });
    const [site, source] = [siteOf(host), siteHost(host)];
    if (!site) return errorResult("Open the site's 2FA setup page first.");
    const [key] = keys;
    if (!key) {
      return errorResult(
        "No 2FA setup key is visible – open the page's 'enter key manually' / 'can't scan' option and try again.",
      );
    }
    if (keys.length > 1) {
      return errorResult(
        'This page shows more than one 2FA setup key, so none was saved – open the one for this account alone.',
      );
    }

    const mine = secrets
      .groups()
      .filter(({ kind, createdBy, source }) => kind === 'login' && createdBy === agent.id && siteOf(source) === site);
    if (!group && mine.length > 1) {
      return errorResult(
        'More than one of my logins matches this site. Name the correct login group; nothing was saved.',
      );
    }
    const login = group ? namedLogin(context, group) : mine[0];
    if (group && !login) return errorResult('No stored login with that id (secrets.list shows them).');
    const loginSite = siteOf(login?.source);
    // In place of another site's key, it would lock the person out there.
    if (loginSite && loginSite !== site) {
      return errorResult(
        `That login is for ${loginSite}, and this page belongs to ${site}: nothing was saved. Without group the key goes into a login for ${site}.`,
      );
    }
    const stored = login && secrets.list().find((one) => one.group?.id === login.id && one.kind === 'totp');
    if (stored && !replace) return errorResult('That login already has a stored 2FA key. Nothing was replaced.');

    const field = { id: stored?.id, field: stored?.field ?? 'totp', kind: 'totp', value: otpauthUrl(key) };
    const saved = login
      ? await secrets.saveGroup({ id: login.id, ...(!login.source && { source }), fields: [field] })
      : await secrets.saveGroup(
          {
            label: name?.trim() || `${agent.name} · ${site}`,
            kind: 'login',
            source,
            tags: [`for the web at ${site}`],
            fields: [field],
          },
          { createdBy: agent.id },
        );
    const kept = saved.fields.find(({ kind }: SecretInfo) => kind === 'totp');
    return jsonResult({
      ok: true,
      group: saved.group.id,
      label: saved.group.label,
      handle: secretHandle(kept?.id ?? ''),
      digits: key.digits,
      period: key.period,
      note: 'Fill the code field with this handle (browser.act value "secret://<id>"); every fill types the current code.',
    });
  },
});

function namedLogin({ services }: ToolContext, group: string) {
  return services.secrets.groups().find(({ id, kind }) => id === group && kind !== 'card');
}

function siteOf(source: string | undefined): string | undefined {
  return source ? attempt(() => registrableDomain(source)) : undefined;
}
