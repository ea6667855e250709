import { attempt } from '../../../common/attempt.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { meantBy } from '../../../common/named.ts';
import type { SecretInfo } from '../../../common/records/secret.ts';
import { isPaymentNumber } from '../../../common/secrets/payment-numbers.ts';
import { secretHandle, secretIdOf } from '../../../common/secrets/secret-handles.ts';
import { firstChars, oneLine } from '../../../common/text/cut-text.ts';
import { listText } from '../../../common/text/present-texts.ts';
import { siteHost } from '../../net/sites.ts';
import type { Services } from '../../services.ts';
import { defineTool } from '../../tools/define-tool.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { errorResult, jsonResult } from '../../tools/tool-result.ts';
import { enterOwnTab } from '../places/enter-own-tab.ts';
import { browserOfTurn, useOf } from '../sessions/whose-browser.ts';
import { tabField } from './tool-parts.ts';

const longestSecret = 16_384;
export const notOpen = "This reads my own browser: open the page there (browser.open with where: 'own').";
export const storing = {
  category: 'write_local',
  does: 'changes',
  shows: 'theirs',
  requires: 'device',
  needs: { gate: 'accounts', byOt: ['secrets.capture', 'secrets.save'] },
} as const;

export const saveShownSecretTool = defineTool({
  name: 'browser.save_secret',
  description:
    'Stores a value shown in my own browser in the secrets catalog without my seeing it. Only the handle comes back; the same value is never saved twice.',
  fields: {
    ref: is.text(24).about('The field, e.g. "e12".'),
    name: is.text(120),
    description: is.lines(4000).about('What it opens and when it is used.'),
    kind: is.oneOf(['api_key', 'token', 'password', 'card', 'note']).maybe().about('Default from the field.'),
    replaces: is
      .text(200)
      .maybe()
      .about('The id of my stored secret that takes the new value; default mine of this name from the same site.'),
    route: is.text(40).maybe(),
    tags: is.texts(12, 120).maybe(),
    ...tabField,
  },
  ...storing,
  refusedNow: (context, { tab }) => (isOwnTab(context, tab) ? undefined : notOpen),
  describe: ({ ref, name, replaces }) => {
    const label = firstChars(oneLine(name.replaceAll('"', ' ')), 60);
    const before = replaces ? `, in place of the value of ${secretIdOf(replaces) ?? replaces}` : '';
    return reversibleEffect(`Save the value of element ${ref} as the secret "${label}"${before}`);
  },
  async run({ ref, name, description, kind, replaces, route, tags, tab }, context) {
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

    const { secrets } = services;
    const source = attempt(() => siteHost(field.host));
    const isPassword = kind === 'password' || (!kind && field.password);
    const [known] = await secrets.storedAs({ value, label: name, source, isPassword });
    if (known) return jsonResult({ ...handleOf(known), note: 'That value is already stored; use this handle.' });
    const mine = secretToReplace(services, { replaces, name, source, agentId: agent.id });
    const saved = await services.secrets.save({
      ...(mine ? { id: mine.id } : { createdBy: agent.id }),
      label: mine?.label ?? name,
      kind: mine?.kind ?? kind ?? (isPaymentNumber(value) ? 'card' : field.password ? 'password' : 'api_key'),
      value,
      description,
      source,
      route,
      tags,
    });
    const note = mine
      ? 'My stored secret took the new value; the handle is the same.'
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

interface Replaced {
  replaces?: string;
  name: string;
  source?: string;
  agentId: string;
}

/** A site gives out its own keys: the one of another site stays, whatever both are called. */
function secretToReplace(
  { secrets }: Pick<Services, 'secrets'>,
  { replaces, name, source, agentId }: Replaced,
): SecretInfo | undefined {
  const own = secrets.list().filter((one) => !one.group && one.createdBy === agentId && one.kind !== 'totp');
  if (replaces) {
    const id = secretIdOf(replaces) ?? replaces.trim();
    return (
      own.find((one) => one.id === id) ??
      throwBadRequest('That is no secret of mine (secrets.list shows them); nothing was saved.')
    );
  }
  const ofSite = own.filter((one) => source !== undefined && one.source === source);
  const meant = meantBy(name, ofSite, ({ label }) => label);
  if (meant.is === 'several')
    throwBadRequest(
      `I have several of that name from ${source}: ${listText(meant.things.map(({ id }) => id))}. Say in replaces which takes the new value; nothing was saved.`,
    );
  return meant.is === 'one' ? meant.thing : undefined;
}
