import { spawn } from 'node:child_process';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { gate } from '../../../fakes/model-server/steps.ts';
import { teamOfModels } from '../../day/team-of-models.ts';
import type { RuntimeProcess } from '../../support/runtime-process.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { say } from './company-calls.ts';
import type { Host, Lab } from './lab.ts';

const port = 8800;

/** The scripted model that plays the whole team, under one address on each of these hosts. */
export async function teamOnHosts(lab: Lab, hosts: Host[]) {
  const team = await teamOfModels();
  const socket = join(tempFolder(), 'model');
  const door = createServer((from) => {
    const to = connect(Number(new URL(team.model.origin).port), '127.0.0.1');
    from.pipe(to).pipe(from);
    for (const [one, other] of [
      [from, to],
      [to, from],
    ] as const)
      one.on('error', () => other.destroy());
  }).listen(socket);
  const listen = `TCP-LISTEN:${port},bind=127.0.0.1,fork,reuseaddr`;
  const inside = hosts.map((host) => {
    const [program = '', ...args] = [...lab.on(host), 'socat', listen, `UNIX-CONNECT:${socket}`];
    return spawn(program, args, { stdio: 'ignore' });
  });
  onTestFinished(() => {
    door.close();
    for (const each of inside) each.kill();
  });
  return {
    ...team,
    address: { baseUrl: `http://127.0.0.1:${port}/v1`, key: team.model.key },
    /** An agent writes a file and stands still, until the gate opens. `after`: what it says when it takes the work up again. */
    async beginWork(pc: RuntimeProcess, who: string, chatId: string, after: string): Promise<ReturnType<typeof gate>> {
      const [begun, rest] = [gate(), gate()];
      const standStill = async () => {
        begun.open();
        await rest.wait;
        return 'Nobody hears this.';
      };
      team.play(who, { tool: 'files.write', args: { path: `${who}.md`, content: 'Half' } }, standStill, after);
      await say(pc, chatId, 'Go on');
      await begun.wait;
      return rest;
    },
  };
}
