import { OstrelError } from '../../../common/errors.ts';
import { isCeo } from '../../devices/company/company-rights.ts';
import { endOfLeading } from '../../devices/company/no-longer-leads.ts';
import { removeDevices } from '../../devices/company/remove-devices.ts';
import { endPartnersWord } from '../../org/people/end-partners-word.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import type { Handler } from '../registrar.ts';
import { managedPersonId, personAnswer } from './managed-person.ts';

export const savePerson: Handler<'people.save'> = async (params, context) => {
  const { services, extras } = context;
  const caller = chatCallerOf(context);
  const input = { ...params };
  if (caller.colleague && input.role) {
    throw new OstrelError('forbidden', 'The owner of the organisation gives and takes the CEO role.');
  }
  input.id &&= managedPersonId(services, caller, input.id);
  input.managerId &&= caller.real(input.managerId);
  const before = input.id === undefined ? undefined : services.people.get(input.id);
  // On a phone or browser, another CEO has none of the company's sign-ins, and gives none away.
  if (caller.colleague && input.scopes) input.scopes = { ...input.scopes, plans: before?.scopes.plans ?? false };
  const isDemoted = before && !before.owner && before.role === 'ceo' && input.role === 'member';
  const end = isDemoted && endOfLeading(services, extras.network.island, before);
  const person = services.people.save(input, caller.id);
  if (isDemoted) endPartnersWord(services, person.id);
  if (end) await end(person);
  return personAnswer(caller, person);
};

export const revokePerson: Handler<'people.revoke'> = async (params, context) => {
  const { services, extras } = context;
  const caller = chatCallerOf(context);
  const id = managedPersonId(services, caller, params.id);
  const { numbers, people } = services;
  const { owner, id: ref } = people.require(id);
  const user = owner ? undefined : numbers.userOf(ref)?.n;
  // Those without a key know this PC alone, where they end with the person.
  const devices = numbers.devices().flatMap((device) => (device.key && device.user === user ? device.ref : []));
  // A colleague who leads removes members, and nobody else's devices along with them.
  const isTheirs = (ref: string) => !isCeo(numbers.user(numbers.deviceByRef(ref)?.user ?? 0));
  const also = caller.colleague ? params.also?.filter(isTheirs) : params.also;
  const isAlone = devices.length === 0 && !also?.length;
  // Begun first: whoever they had brought in, and stays, keeps their links.
  const removing = isAlone ? undefined : removeDevices(services, extras.network.island, devices, also);
  try {
    return personAnswer(caller, people.revoke(id, caller.id));
  } finally {
    await removing;
  }
};

export const removePerson: Handler<'people.remove'> = (params, context) => {
  context.services.people.remove(managedPersonId(context.services, chatCallerOf(context), params.id));
  return { ok: true };
};

export const removePersonDevice: Handler<'people.removeDevice'> = async (params, context) => {
  const { services, extras } = context;
  const { deviceId } = params;
  const caller = chatCallerOf(context);
  const id = managedPersonId(services, caller, params.id);
  const { publicKey } = services.pcs.store.get(deviceId) ?? {};
  const person = services.people.removeDevice(id, deviceId, caller.id);
  // One with a key of its own would still link with the company's other PCs.
  if (publicKey) await extras.network.island.remove([deviceId]);
  return personAnswer(caller, person);
};
