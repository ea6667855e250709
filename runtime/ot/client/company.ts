import { WebSocket } from 'ws';
import { asObject, asText, tryParseJson } from '../../../common/json.ts';
import { launchOf } from '../../../machine/companies/runtime-json.ts';
import type { Environment } from '../../outside/addresses.ts';
import { otVariables } from '../variables.ts';

/** The running company, as the agent of the environment or as a script reaches it. */
export class Company {
  constructor(private readonly env: Environment) {}

  get agentId(): string | undefined {
    return this.env[otVariables.agent] || undefined;
  }

  get dataDir(): string {
    const folder = this.env[otVariables.data];
    if (!folder) throw new Error(`Start ot by its launcher in the data folder's bin, or set ${otVariables.data}.`);
    return folder;
  }

  /** One call on a socket of its own, since only a socket's hello can name an agent. It may wait for the person. */
  call(method: string, params?: unknown, senderToken?: string): Promise<unknown> {
    const launch = launchOf(this.dataDir);
    if (!launch) throw new Error('Tamsel is not running for this data folder.');
    const { port, token } = launch;
    const hello = senderToken
      ? { token: senderToken }
      : { token, agent: this.agentId, proof: this.env[otVariables.proof] };
    const socket = new WebSocket(`ws://127.0.0.1:${port}/ws`);
    return new Promise((resolve, reject) => {
      socket.on('open', () => {
        socket.send(JSON.stringify({ protocol: 1, client: 'ot', ...hello }));
        socket.send(JSON.stringify({ id: 1, method, params }));
      });
      socket.on('message', (text) => {
        const { id, result, error, note } = asObject(tryParseJson(String(text)));
        if (id !== 1) return;
        // Beside the answer, which programs read.
        if (note) console.error(asText(note));
        if (error) reject(new Error(String(asObject(error).message)));
        else resolve(result);
      });
      socket.on('error', (error) => reject(new Error(`Tamsel could not be reached: ${error.message}`)));
      socket.on('close', (code, reason) =>
        reject(new Error(`Tamsel closed the connection: ${String(reason) || code}.`)),
      );
    }).finally(() => socket.terminate());
  }
}
