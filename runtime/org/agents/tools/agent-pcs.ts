import { throwBadRequest } from '../../../../common/errors.ts';
import type { Agent } from '../../../../common/records/agent.ts';
import { listText } from '../../../../common/text/present-texts.ts';
import type { Services } from '../../../services.ts';
import { isTheirChat } from '../../../sync/moves/wakes-of-members.ts';
import { unreachableRefusal } from '../../../sync/unreachable-refusal.ts';
import type { NumberedPc } from '../../../tools/remote/pc-by-number.ts';
import { pcByNumber } from '../../../tools/remote/pc-by-number.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import type { Need } from '../../../tools/tool-definition.ts';

// Which PC an agent works on, and on which it is at home.

export function requirePc(services: Services, number: number): NumberedPc {
  const pc = pcByNumber(services, number);
  return 'error' in pc ? throwBadRequest(pc.error) : pc;
}

export function pcLabel(services: Services, number: number): string {
  const pc = pcByNumber(services, number);
  return 'error' in pc ? `PC ${number}` : pc.name;
}

/** An agent that works on another PC has what the security settings there allow, which may be more. */
export function movingNeeds(services: Services, numbers: readonly (number | undefined)[]): Need[] {
  const pcs = numbers.flatMap((number) => (number === undefined ? [] : pcByNumber(services, number)));
  const names = pcs.flatMap((pc) => ('error' in pc || pc.self ? [] : pc.name));
  return names.length > 0
    ? [
        {
          capability: 'setup',
          about: `The security settings of ${listText(names)} would hold for the agent, not those here.`,
        },
      ]
    : [];
}

/** The PCs that an agent adds to its homes: it goes on there when its own PC is away. */
export function addedHomes({ pcs }: Services, { homes }: Agent, numbers: readonly number[] | undefined): number[] {
  if (!homes || !numbers) return [];
  const own = pcs.own().filter(({ n = 0 }) => numbers.length === 0 || numbers.includes(n));
  return own.flatMap(({ id, n }) => (n === undefined || homes.includes(id) ? [] : n));
}

/** Without an id: this PC. */
export function agentPcName({ pcs }: Services, id: string | undefined): string {
  return pcs.nameOf(id) ?? id ?? 'this PC';
}

/** The agent's new `deviceId`; null is this PC. */
export function readDevice(
  { services, agent: caller, split, conversationId }: ToolContext,
  agent: Agent,
  number: number,
): string | null {
  if (split && agent.id === caller.id) {
    throwBadRequest(
      'I change my own PC from my main turn, not from a part of my work – this part goes on where it is.',
    );
  }
  const { id, self } = requirePc(services, number);
  if (self) return null;
  const refusal =
    unreachableRefusal(services, agent, id) ??
    (agent.id === caller.id ? unheardRefusal(services, agent, number, conversationId) : undefined);
  if (refusal) throwBadRequest(refusal);
  return id;
}

/** What an agent is told in a chat does not go to the PC of a member who is not in it: it would arrive there without its order. */
function unheardRefusal(services: Services, agent: Agent, number: number, chatId?: string): string | undefined {
  const { pcs, people } = services;
  const pc = pcs.linked().find(({ n }) => n === number);
  const personId = pc && pcs.memberAt(pc);
  if (!personId || pc.id === agent.deviceId || isTheirChat(services, personId, agent.id, chatId)) return undefined;
  const place = pcs.nameOf(pc.id) ?? pc.name;
  const name = people.nameOf(personId) ?? place;
  return `${place} is ${name}'s own: there I would hear only the chats that I share with ${name}, so neither this one nor what I am to do. I stay here and work on ${place} from here, with device: ${number} in my tools.`;
}

/** The PC it works on is always among them; none means all of the person's own. */
export function readHomes(
  context: ToolContext,
  agent: Agent,
  numbers: number[],
  worksOn: string | undefined,
): string[] {
  const { services } = context;
  if (numbers.length === 0) return [];
  const here = services.pcs.self()?.id;
  const ids = new Set([worksOn ?? here ?? [], numbers.map((number) => requirePc(services, number).id)].flat());
  const foreign = [...ids].find((id) => id !== here && !services.pcs.isOwnPc(id));
  if (!foreign) return [...ids];
  const subject = agent.id === context.agent.id ? 'I am' : `${agent.name} is`;
  return throwBadRequest(
    `${subject} at home on the person's own PCs; ${agentPcName(services, foreign)} is not one of them.`,
  );
}
