import { randomInt } from 'node:crypto';
import { clamp } from '../../../../common/clamp.ts';
import { OstrelError, throwBadRequest, throwNotFound } from '../../../../common/errors.ts';
import type { SecretInfo } from '../../../../common/records/secret.ts';
import { firstChars } from '../../../../common/text/cut-text.ts';
import { siteHost } from '../../../net/sites.ts';
import type { SecretVault } from '../secret-vault.ts';
import type { FieldRequest } from './plan-fields.ts';
import type { GroupRow } from './secret-store.ts';

export interface GenerateRequest {
  label: string;
  site?: string;
  length?: number;
  symbols?: boolean;
  /** Makes it a login. */
  username?: string;
  /** The login that gets the password. */
  groupId?: string;
  /** Lets it overwrite the login's password and user name. */
  replace?: boolean;
  agentId?: string;
}

export async function generateSecret(vault: SecretVault, request: GenerateRequest): Promise<SecretInfo> {
  const { label, username, groupId, agentId: createdBy } = request;
  const site = firstChars(request.site?.trim() ?? '', 200) || undefined;
  const domain = site && siteHost(site);
  const source = domain ?? site;
  const tags = domain ? [`for the web at ${domain}`] : [];
  const value = generatePassword(request.length, request.symbols);
  if (username === undefined && !groupId)
    return vault.save({ label, kind: 'password', value, source, tags, createdBy });

  const fields: FieldRequest[] = [{ field: 'password', kind: 'password', value }];
  if (username !== undefined) {
    const name = username.trim() || throwBadRequest('Give the username (or email) of the login.');
    fields.unshift({ field: 'username', kind: 'text', value: name });
  }
  const login = groupId
    ? { id: groupId, source: loginToFill(vault, request).source ?? source }
    : { label, kind: 'login', source, tags };
  const saved = await vault.saveGroup({ ...login, fields }, { createdBy });
  return saved.fields.find(({ field }) => field === 'password') ?? throwNotFound('Secret');
}

function loginToFill({ store }: SecretVault, { groupId, username, replace }: GenerateRequest): GroupRow {
  const group = store.group(groupId);
  if (!group) throw new OstrelError('not_found', 'No stored login with that id (secrets.list shows them).');
  if (group.kind === 'card') throwBadRequest(`"${group.label}" is a card, not a login.`);
  if (replace) return group;
  const fields = store.fieldsOf(group.id);
  if (fields.some(({ kind }) => kind === 'password')) {
    throw new OstrelError(
      'conflict',
      `"${group.label}" already has a password. Pass replace:true to change it (the old one stops working once the site has the new one).`,
    );
  }
  if (username !== undefined && fields.some(({ field }) => field === 'username')) {
    throw new OstrelError(
      'conflict',
      `"${group.label}" already has a username. Leave out username, or pass replace:true to change it.`,
    );
  }
  return group;
}

// Without I, O, l, 0 and 1, which a reader takes for each other.
const plainClasses = ['ABCDEFGHJKLMNPQRSTUVWXYZ', 'abcdefghijkmnopqrstuvwxyz', '23456789'];
const symbolClass = '!#$%&*+-=?@_~';

/** 12 to 64 characters, with at least one of each class. */
function generatePassword(length = 20, symbols = true): string {
  const classes = symbols ? [...plainClasses, symbolClass] : plainClasses;
  const draw = (from: string) => from.charAt(randomInt(from.length));
  const wanted = clamp(Math.trunc(length) || 0, 12, 64);
  const password = Array.from({ length: wanted - classes.length }, () => draw(classes.join('')));
  for (const members of classes) password.splice(randomInt(password.length + 1), 0, draw(members));
  return password.join('');
}
