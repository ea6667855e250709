import { type Spawn, spawnProcess } from '../../../machine/processes/spawn-process.ts';

const maxSaid = 300;

/** Each keeps the system awake while the program named last runs: one that ends with its input, so with this process. */
function keeperOf(platform: NodeJS.Platform, reason: string): [string, ...string[]] | undefined {
  if (platform === 'linux') return ['systemd-inhibit', '--what=idle', '--who=Tamsel', `--why=${reason}`, 'cat'];
  return platform === 'darwin' ? ['caffeinate', '-i', 'cat'] : undefined;
}

/** Keeps this computer awake where the system has a program for it. */
export class StayAwake {
  /** Why this system cannot. */
  #failure?: string;

  constructor(
    private readonly platform = process.platform,
    private readonly spawn: Spawn = spawnProcess,
  ) {}

  /** Gives the release. `onLost` hears why the hold ended by itself, or never came about. */
  hold(reason: string, onLost: (why: string) => void): () => void {
    const [command, ...args] = keeperOf(this.platform, reason) ?? [];
    if (!command) this.#failure = 'This system has no program for it.';
    if (!command || this.#failure) throw new Error(this.#failure);
    const keeper = this.spawn(command, args, { stdio: ['pipe', 'ignore', 'pipe'] });
    let isHeld = true;
    let said = '';
    const lost = (why: string) => {
      if (!isHeld) return;
      isHeld = false;
      this.#failure = why;
      onLost(why);
    };
    keeper.stdin?.on('error', () => {});
    keeper.stderr?.on('data', (text) => {
      said = `${said}${text}`.slice(0, maxSaid);
    });
    keeper.on('error', ({ message }) => lost(message));
    keeper.on('close', () => lost(said.trim() || `${command} ended.`));
    keeper.unref();
    return () => {
      isHeld = false;
      keeper.stdin?.end();
    };
  }
}
