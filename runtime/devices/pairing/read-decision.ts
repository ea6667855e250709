import { throwBadRequest } from '../../../common/errors.ts';
import { asText, isPlainObject, type JsonObject } from '../../../common/json.ts';
import type { Decision, NewPerson } from '../../../common/records/pairing.ts';

const requestId = /^rr_[0-9a-f]{16}$/;
const known = ['id', 'accept', 'name', 'user', 'newPerson', 'replace'];
const maxUser = 1_000_000_000;

/** From another PC, whose person has answered there. */
export function readDecision(value: unknown): { id: string; accept: boolean; decision: Decision } {
  const params = isPlainObject(value) ? value : {};
  const { id, accept, name, user, newPerson, replace } = params;
  const stranger = Object.keys(params).find((key) => !known.includes(key));
  if (stranger) throwBadRequest(`Unknown parameter ${stranger.slice(0, 40)}.`);
  if (typeof id !== 'string' || !requestId.test(id)) throwBadRequest('id: expected a request id');
  if (typeof accept !== 'boolean') throwBadRequest('accept: expected true or false');
  if (newPerson !== undefined && user !== undefined) throwBadRequest('newPerson: expected one of user or newPerson');
  const isUser = user === undefined || (Number.isInteger(user) && Number(user) >= 1 && Number(user) <= maxUser);
  if (!isUser) throwBadRequest('user: expected a user number');
  const decision: Decision = {
    user: user === undefined ? undefined : Number(user),
    newPerson: newPerson === undefined ? undefined : readNewPerson(newPerson),
    replace: replace === true || undefined,
    name: asText(name).trim().slice(0, 60) || undefined,
  };
  return { id, accept, decision };
}

function readNewPerson(value: unknown): NewPerson {
  const fields: JsonObject = isPlainObject(value) ? value : {};
  const name = asText(fields.name).trim();
  if (!name || name.length > 80) throwBadRequest('newPerson.name: expected a name');
  return {
    name,
    title: asText(fields.title).trim().slice(0, 80) || undefined,
    managerId: asText(fields.managerId).slice(0, 80) || undefined,
    role: fields.role === 'ceo' ? 'ceo' : 'member',
  };
}
