import { dropUndefined } from '../../../../common/columns.ts';
import { is } from '../../../../common/fields/is.ts';
import { secretHandle } from '../../../../common/secrets/secret-handles.ts';
import { cutText, firstChars } from '../../../../common/text/cut-text.ts';
import { registrableDomain } from '../../../net/sites.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { filledText } from '../../../tools/tool-fields.ts';
import { maxLabelChars } from '../vault/filing.ts';
import { secretFields } from './secret-fields.ts';
import { handlesByField } from './secret-names.ts';

export const generateSecretTool = defineTool({
  name: 'secrets.generate',
  description:
    'Creates a strong random password in the catalog and returns only its handle. I fill the password fields with that handle in browser.act.',
  fields: {
    source: is
      .text(300)
      .schema({ minLength: 3 })
      .maybe()
      .about('The host of the page, or the system, that it is for: there it is filled in unasked.'),
    name: secretFields.name.maybe(),
    description: secretFields.description.maybe(),
    length: is.integer(12, 64).maybe(),
    symbols: is.boolean.maybe().about('false for sites that refuse them.'),
    username: filledText(320).maybe().about('Makes a login of username and password.'),
    group: is.text(64).maybe().about('A stored login to put it into.'),
    replace: is.boolean.maybe().about("true: replaces that login's password (and username, when given)."),
  },
  category: 'write_local',
  does: 'changes',
  shows: 'theirs',
  needs: { gate: 'accounts', byOt: ['secrets.save'] },
  describe: ({ source, username, group, replace }) =>
    reversibleEffect(
      group
        ? `Create a password ${replace ? 'in place of the one of' : 'for'} ${group}`
        : `Create a password for ${firstChars(siteName(source) ?? 'a new secret', 80)}${username ? ' (login)' : ''}`,
    ),
  async run({ source, name, description: given, group: groupId, ...rest }, { services: { secrets }, agent }) {
    const label = name?.trim() || cutText(`${agent.name} · ${siteName(source) ?? 'password'}`, maxLabelChars);
    const password = await secrets.generate({ ...rest, label, site: source, groupId, agentId: agent.id });
    const { id, group, source: savedFrom } = password;
    const description = groupId ? undefined : given?.trim();
    const handle = secretHandle(id);
    if (!group) {
      if (description) await secrets.save({ id, description });
      const note = 'Stored in the catalog. I fill it with the handle instead of typing it out.';
      return dropUndefined({ ok: true, handle, label: password.label, savedFrom, note });
    }
    if (description) await secrets.saveGroup({ id: group.id, description });
    const handles = handlesByField(secrets.list().filter((secret) => secret.group?.id === group.id));
    const note = 'My login in the catalog. I fill each field with its handle instead of typing the password out.';
    return dropUndefined({ ok: true, group: group.id, label: group.label, handle, handles, savedFrom, note });
  },
});

function siteName(source = ''): string | undefined {
  return registrableDomain(source.trim()) ?? (source.trim() || undefined);
}
