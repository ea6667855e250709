import { attempt } from '../../../common/attempt.ts';
import { is } from '../../../common/fields/is.ts';
import { isPaymentNumber } from '../../../common/secrets/payment-numbers.ts';
import { secretHandle } from '../../../common/secrets/secret-handles.ts';
import { firstChars, oneLine } from '../../../common/text/cut-text.ts';
import { siteHost } from '../../net/sites.ts';
import { defineTool } from '../../tools/define-tool.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { errorResult, jsonResult } from '../../tools/tool-result.ts';
import { enterOwnTab, useOf } from '../places/enter-own-tab.ts';
import { browserOfTurn } from '../sessions/whose-browser.ts';
import { tabField } from './tool-parts.ts';

const longestSecret = 16_384;
export const notOpen = "This reads my own browser: open the page there (browser.open with where: 'own').";
export const storing = {
  category: 'write_local',
  does: 'changes',
  shows: 'theirs',
  requires: 'device',
  needs: { gate: 'accounts' },
} as const;

export const saveShownSecretTool = defineTool({
  name: 'browser.save_secret',
  description:
    'Stores a value shown in my own browser in the secrets catalog without my seeing it. Only the handle comes back; the same value is never saved twice.',
  fields: {
    ref: is.text(24).about('The field, e.g. "e12".'),
    name: is.text(120),
    description: is.text(4000, { multiline: true }).about('What it opens and when it is used.'),
    kind: is.oneOf(['api_key', 'token', 'password', 'card', 'note']).maybe().about('Default from the field.'),
    route: is.text(40).maybe(),
    tags: is.texts(12, 120).maybe(),
    ...tabField,
  },
  ...storing,
  refusedNow: (context, { tab }) => (isOwnTab(context, tab) ? undefined : notOpen),
  describe: ({ ref, name }) => {
    const label = firstChars(oneLine(name.replaceAll('"', ' ')), 60);
    return reversibleEffect(`Save the value of element ${ref} as the secret "${label}"`);
  },
  async run({ ref, name, description, kind, route, tags, tab }, context) {
    const { services, agent, status } = context;
    status('saving a secret');
    await enterOwnTab(context, tab);
    const field = await services.browsers.fieldValue(browserOfTurn(services, context), {
      tab,
      ref,
      use: useOf(context),
    });
    const value = field.value.trim();
    if (!value) return errorResult(`Element ${ref} holds no value; nothing was saved.`);
    if (value.length > longestSecret) return errorResult('That value is too long to store as a secret.');

    const [holding] = await services.secrets.holding(value);
    const known = services.secrets.list().find(({ id }) => id === holding);
    if (known) {
      return jsonResult({ ...handleOf(known), note: 'That value is already stored; use this handle.' });
    }
    const mine = services.secrets
      .list()
      .find((one) => !one.group && one.createdBy === agent.id && one.kind !== 'totp' && sameName(one.label, name));
    const saved = await services.secrets.save({
      ...(mine ? { id: mine.id } : { createdBy: agent.id }),
      label: mine?.label ?? name,
      kind: mine?.kind ?? kind ?? (isPaymentNumber(value) ? 'card' : field.password ? 'password' : 'api_key'),
      value,
      description,
      source: attempt(() => siteHost(field.host)),
      route,
      tags,
    });
    const note = mine
      ? 'My secret of that name took the new value; the handle is the same.'
      : "Stored in the secrets catalog: use it by handle anywhere (browser.act value, a command's env, a web.fetch header).";
    return jsonResult({ ...handleOf(saved), kind: saved.kind, note });
  },
});

export function isOwnTab(context: ToolContext, tab = ''): boolean {
  return !tab.startsWith('web-') && context.services.browsers.isOpen(browserOfTurn(context.services, context));
}

function handleOf({ id, label }: { id: string; label: string }) {
  return { ok: true, id, handle: secretHandle(id), name: label };
}

function sameName(one: string, other: string): boolean {
  return one.trim().toLowerCase() === other.trim().toLowerCase();
}
