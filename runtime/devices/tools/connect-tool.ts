import { dropUndefined } from '../../../common/columns.ts';
import { is } from '../../../common/fields/is.ts';
import type { OutgoingRequest } from '../../../common/records/pairing.ts';
import { defineTool } from '../../tools/define-tool.ts';
import type { ToolDefinition } from '../../tools/tool-definition.ts';
import type { PairingJoiner } from '../pairing/pairing-joiner.ts';

/** An agent only asks: the person here confirms, and a person there accepts. */
export function connectTool(joiner: Pick<PairingJoiner, 'connect'>): ToolDefinition {
  return defineTool({
    name: 'devices.connect',
    description:
      "Asks to add this device to a company, by the 9-digit Company ID or My ID that one of that company's devices shows. The person here confirms it, and a person there accepts.",
    fields: { code: is.text(200).schema({ minLength: 9 }).about('9-digit Company ID or My ID.') },
    category: 'device',
    does: 'sends',
    shows: 'inside',
    needs: {
      gate: 'setup',
      personal: (person) =>
        `A device that joins a company holds the company's key and gets its chats, settings and secrets as its person may, so in Secure mode joining is ${person}'s own step: they enter the code in Settings › Devices. I tell ${person} which company and why.`,
      byOt: ['remote.connect'],
    },
    describe: ({ code }) => ({
      summary: `Ask to join the company of code ${code}`,
      resource: code,
      reversible: true,
      external: true,
    }),
    async run({ code }) {
      const request = await joiner.connect(code, { agent: true });
      const { status, name: device, kind, company, person } = request;
      return dropUndefined({ status, device, kind, company, person, next: nextStep(request) });
    },
  });
}

function nextStep({ kind, company = 'that company', person = 'that person' }: OutgoingRequest): string {
  const who = kind === 'personal' ? `one of ${person}'s devices` : 'a device of a person of that company';
  return `This device would join ${company} as ${who}. The person here says yes in Settings › Devices (or cancels); then a device there and this one show the same code, a person there accepts, and the person here says yes once more.`;
}
