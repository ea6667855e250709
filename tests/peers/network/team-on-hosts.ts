import { spawn } from 'node:child_process';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { teamOfModels } from '../../day/team-of-models.ts';
import { tempFolder } from '../../support/temp-folder.ts';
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
  return { ...team, address: { baseUrl: `http://127.0.0.1:${port}/v1`, key: team.model.key } };
}
