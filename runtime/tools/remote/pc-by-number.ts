import type { Services } from '../../services.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';

export interface NumberedPc {
  id: string;
  name: string;
  self: boolean;
}

/** `runId`: the turn that asks. One for others works on this PC and on theirs, and is told of no other. */
export function pcByNumber(services: Services, number: unknown, runId?: string): NumberedPc | { error: string } {
  const found = findPc(services, number);
  const view = colleagueView(services, runId);
  if (!view || ('self' in found && (found.self || isOneOfTheirs(services, found, view.people)))) return found;
  return { error: `${view.why}. PC ${number} is not theirs.` };
}

function isOneOfTheirs({ pcs }: Services, { id }: NumberedPc, people: readonly string[]): boolean {
  const device = pcs.store.get(id);
  const owner = device && pcs.memberAt(device);
  return owner !== undefined && people.includes(owner);
}

function findPc({ pcs }: Services, number: unknown): NumberedPc | { error: string } {
  const devices = pcs.store.list({ includeRevoked: true });
  const numbered = devices.filter(({ kind, status, n }) => kind === 'pc' && status !== 'revoked' && n !== undefined);
  const listed = `PCs: ${numbered.map(({ n, name, self }) => `${n} ${name}${self ? ' (this one)' : ''}`).join(', ') || 'none'}.`;
  if (!Number.isInteger(number))
    return { error: `device takes a PC's number from the legend or devices.list. ${listed}` };
  const device = numbered.find(({ n }) => n === number) ?? devices.find(({ n }) => n === number);
  if (!device) return { error: `No device has the number ${number}. ${listed}` };
  const { id, name, self, kind, status } = device;
  if (status === 'revoked')
    return { error: `${name} (${number}) was removed, so it cannot run tools any more. ${listed}` };
  return kind === 'pc'
    ? { id, name: pcs.nameOf(id) ?? name, self }
    : { error: `${number} ${name} is a ${kind}, not a PC: tools run on PCs. ${listed}` };
}
