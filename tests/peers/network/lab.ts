import { execFileSync, spawn } from 'node:child_process';
import { rmSync } from 'node:fs';
import { createServer, connect as dial } from 'node:net';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { onTestFinished, test } from 'vitest';
import { RuntimeProcess } from '../../support/runtime-process.ts';
import { tempFolder } from '../../support/temp-folder.ts';

export type Host = 'home' | 'laptop' | 'away' | 'server';

interface Launch {
  data?: string;
  fake?: boolean;
  env?: Record<string, string>;
  version?: string;
  mount?: { folder: string; at: string };
}

/** Only root may make hosts. */
export const onHosts = test.runIf(process.getuid?.() === 0);

const script = fileURLToPath(new URL('lab.sh', import.meta.url));
const runtimePort = 47811;

/** Two homes behind a router each, and a server between them: `home` and `laptop` share one network, `away` has its own. */
export class Lab {
  /** Of its own, for other tests have a lab too. */
  readonly #prefix = `tamsel${process.pid}-`;
  readonly #switchOf = { home: 'router1', laptop: 'router1', away: 'router2', server: 'internet' };

  constructor() {
    this.#set('up');
    onTestFinished(() => this.#set('down'));
  }

  /** No way straight through the routers is left. */
  symmetric(): void {
    this.#set('symmetric');
  }

  /** The laptop leaves for the other home. */
  travel(): void {
    this.#set('travel');
  }

  /** All three PCs share one network. */
  gather(): void {
    this.#set('gather');
    this.#switchOf.away = 'router1';
  }

  cut(host: Host): void {
    this.#cable(host, 'down');
  }

  plug(host: Host): void {
    this.#cable(host, 'up');
  }

  /** A cable of their own between two hosts, with the addresses that a private network over the internet gives. */
  tailnet(one: Host, other: Host): void {
    const [first, second] = [one, other].map((host) => `${this.#prefix}${host}`);
    const ip = (...args: (string | undefined)[]) => execFileSync('ip', args.map(String));
    ip('link', 'add', 'tailscale0', 'netns', first, 'type', 'veth', 'peer', 'name', 'tailscale0', 'netns', second);
    for (const [at, host] of [first, second].entries()) {
      ip('-n', host, 'addr', 'add', `100.64.0.${at + 1}/24`, 'dev', 'tailscale0');
      ip('-n', host, 'link', 'set', 'tailscale0', 'up');
    }
  }

  /** The words before a program that is to run on the host. */
  on(host: Host | 'router1' | 'router2'): string[] {
    return ['/usr/sbin/ip', 'netns', 'exec', `${this.#prefix}${host}`];
  }

  run(host: Host | 'router1' | 'router2', ...command: string[]): string {
    const [program = '', ...args] = [...this.on(host), ...command];
    return execFileSync(program, args, { encoding: 'utf8' });
  }

  /** The built runtime on the host, spoken to as the person there. `mount`: what that host alone finds in a folder. */
  async launch(host: Host, { data = tempFolder(), fake, env = {}, version, mount }: Launch = {}) {
    const mounting = ['sh', '-c', 'mount --bind "$0" "$1" && shift && exec "$@"', mount?.folder ?? '', mount?.at ?? ''];
    const runtime = await RuntimeProcess.start({
      data,
      fake,
      version,
      port: runtimePort,
      peer: 'lan',
      // What runs under test keeps to its own machine; here it has a network to itself.
      env: { OSTREL_TEST_DATA: '', ...env },
      on: { command: [...this.on(host), ...(mount ? mounting : [])], reach: (port) => this.reach(host, port) },
    });
    onTestFinished(async () => void (await runtime.stop('SIGKILL')));
    return runtime;
  }

  /** A port of this machine that leads to one that the host opened for itself only. */
  async reach(host: Host, port: number): Promise<number> {
    const socket = join(tempFolder(), 'door');
    const [program = '', ...args] = [...this.on(host), 'socat', `UNIX-LISTEN:${socket},fork`, `TCP:127.0.0.1:${port}`];
    const inside = spawn(program, args, { stdio: 'ignore' });
    const outside = createServer((from) => {
      const to = dial(socket);
      from.pipe(to).pipe(from);
      from.on('error', () => to.destroy());
      to.on('error', () => from.destroy());
    });
    onTestFinished(() => {
      outside.close();
      inside.kill();
      rmSync(socket, { force: true });
    });
    while (!(await answers(socket))) await sleep(20);
    await new Promise<void>((resolve) => outside.listen(0, '127.0.0.1', resolve));
    return (outside.address() as { port: number }).port;
  }

  #cable(host: Host, way: 'up' | 'down'): void {
    execFileSync('ip', ['-n', `${this.#prefix}${this.#switchOf[host]}`, 'link', 'set', `to-${host}`, way]);
  }

  #set(what: 'up' | 'down' | 'symmetric' | 'travel' | 'gather'): void {
    execFileSync('bash', [script, this.#prefix, what]);
  }
}

function answers(socket: string): Promise<boolean> {
  return new Promise((resolve) => {
    const probe = dial(socket, () => resolve(true)).on('error', () => resolve(false));
    probe.once('connect', () => probe.destroy());
  });
}
