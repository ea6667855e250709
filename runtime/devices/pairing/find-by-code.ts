import { errorText, OstrelError } from '../../../common/errors.ts';
import { companyIdOf, myIdOf } from '../company/company-id-code.ts';
import { readDeviceCert } from '../company/signed-formats.ts';
import type { DiscoveryHello } from '../discovery/lan-discovery.ts';
import type { FoundDevice } from './ask-target.ts';

const relayMs = 45_000;
/** Where a PC of this network has answered. */
const besidesMs = 5000;
const maxUsers = 257;

interface Search {
  /** The answers of the local network, of those that are meant. */
  lan(isMeant: (answer: DiscoveryHello) => boolean): Promise<DiscoveryHello[]>;
  /** Those of the meeting server. */
  meeting(code: string, signal: AbortSignal): Promise<DiscoveryHello[]>;
}

interface Match {
  device: FoundDevice;
  /** The code is the company's, and this is a member's PC, as far as it says so. */
  isMembers: boolean;
  comesLater: boolean;
}

/**
 * The company's devices that a typed code names, the person's own first. Near ones hide no far ones if they were refused, or
 * are members' PCs, which let in nobody new.
 */
export async function findByCode(
  code: string,
  { lan, meeting }: Search,
  isRefused: (device: FoundDevice) => boolean = () => false,
): Promise<FoundDevice[]> {
  const near = matching(await lan((answer) => matching([answer], code).length > 0).catch(() => []), code);
  if (near.some(({ device, isMembers }) => !isMembers && !isRefused(device))) return inOrder(near);
  let reason = '';
  const far = await meeting(code, AbortSignal.timeout(near.length > 0 ? besidesMs : relayMs)).catch((error) => {
    const known = error instanceof OstrelError && error.code === 'unavailable';
    reason = known ? errorText(error) : 'Meeting server not reachable';
    return [];
  });
  const found = inOrder([...near, ...matching(far, code)]);
  if (found.length > 0) return found;
  const where = reason
    ? `${reason.replace(/\.$/, '')} – no device with this code on this network.`
    : 'No device with this code is online.';
  const help = 'Open Tamsel on a device of that company – its Devices page shows the Company ID and My ID.';
  throw new OstrelError('not_found', `${where} ${help}`);
}

function matching(answers: readonly DiscoveryHello[], code: string): Match[] {
  return answers.flatMap((answer) => {
    const { deviceId, pub, addresses, users } = answer;
    const proof = readDeviceCert(answer.cert, pub);
    if (!proof) return [];
    const user = users.slice(0, maxUsers).find((n) => myIdOf(proof.company, n) === code);
    if (companyIdOf(proof.company) !== code && user === undefined) return [];
    // A CEO's PC answers for everybody, and the person's own comes before it. The meeting server names no users for the company's code.
    const isMembers = user === undefined && users.length === 1;
    const comesLater = isMembers || (user !== undefined && proof.user !== user);
    return { device: { deviceId, pub, addresses, proof }, isMembers, comesLater };
  });
}

function inOrder(found: Match[]): FoundDevice[] {
  return found.toSorted((a, b) => Number(a.comesLater) - Number(b.comesLater)).map(({ device }) => device);
}
