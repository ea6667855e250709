import type { RelayState } from '../devices/relay-state.ts';
import { is } from '../fields/is.ts';
import { rejectParam } from '../fields/params.ts';
import type { OutgoingRequest, PairCode, PairingState } from '../records/pairing.ts';
import { personRoles } from '../records/person.ts';
import { maxDeviceName, maxPersonName } from '../written-limits.ts';
import { type Ok, reading, repeatable } from './method.ts';
import { personTextFields } from './people.ts';

const newPerson = is.record({
  name: is.text(maxPersonName),
  ...personTextFields,
  managerId: is.text(80).maybe(),
  role: is.oneOf(personRoles).maybe(),
});

const requestId = is.text(40).map((id, key) => (/^rr_[0-9a-f]{16}$/.test(id) ? id : rejectParam(key, 'a request id')));

/** A person's answer to a device that asks to join, also from the PC at which they gave it. */
export const decisionFields = {
  id: requestId,
  accept: is.boolean,
  name: is.text(maxDeviceName, { allowEmpty: true }).maybe(),
  user: is.integer(1, 1_000_000_000).maybe(),
  newPerson: newPerson.maybe(),
  replaces: is.list(is.text(80), 50).maybe(),
  plans: is.boolean.maybe(),
};

/** New devices for the company, and this one for another. */
export const remoteMethods = {
  'remote.state': reading<PairingState>().takes('How this device is found, and the requests to join.'),
  'remote.connect': repeatable<OutgoingRequest>().takesOnly(
    'Asks to join the company, or the person, that a code names.',
    {
      code: is.text(200),
      name: is.text(200, { allowEmpty: true }).maybe(),
    },
  ),
  'remote.name': repeatable<Ok>().takesOnly('Renames the person whom the waiting request proposes.', {
    name: is.text(200, { allowEmpty: true }),
  }),
  'remote.confirm': repeatable<OutgoingRequest>().takes('Lets a request go on that an agent has started.'),
  'remote.cancel': repeatable<Ok>().takes("Withdraws this device's request."),
  'remote.decide': repeatable<Ok>().takesOnly('Accepts or declines a device that asks to join.', {
    ...decisionFields,
    personId: is.text(80).maybe(),
    via: is.text(80).maybe(),
  }),
  'remote.makeRoom': repeatable<Ok>().takes('Lets a new device ask although many have.'),
  'remote.qr': reading<{ companyId?: PairCode; myId?: PairCode }>().takes('The codes of this company, as pictures.'),
  'remote.relay': repeatable<RelayState>().takes('How this PC stands with the meeting server.'),
  'remote.newCompanyId': repeatable<{ companyId: string }>().takes('Gives the company a new ID.'),
};
