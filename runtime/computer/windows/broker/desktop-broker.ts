import { win32 } from 'node:path';
import { attempt } from '../../../../common/attempt.ts';
import type { BrokerReport } from '../../../../common/desktop/port-messages.ts';
import { readFileSync } from '../../../../machine/files/open-file.ts';
import type { LeaseOptions } from '../../../../machine/processes/process-lease.ts';
import type { Services } from '../../../services.ts';
import type { HelperChild } from '../../helper/helper-process.ts';
import { type BrokerAddress, connectToBroker } from './broker-connection.ts';

const name = 'TamselDesktopBroker';
const keyBytes = 32;

/** The Windows service that reaches the lock screen and Windows' own prompts. It serves one user of the PC. */
export class DesktopBroker {
  /** Whether the helper of Trust AI runs through it. */
  #via?: 'broker' | 'powershell';
  #desktop?: string;
  #setup?: BrokerReport;

  constructor(
    private readonly services: Pick<Services, 'log' | 'supervisor' | 'outside'>,
    private readonly platform: NodeJS.Platform,
    /** Takes the place of the installed one. */
    private readonly address?: BrokerAddress,
  ) {}

  /** It is installed for this Windows user, and nobody else could read its key. */
  reachable(): boolean {
    return this.#reached() !== undefined;
  }

  /** A connection of its own, which lasts until it is released. */
  connect(): HelperChild {
    const address = this.#reached();
    if (!address) throw new Error('The desktop broker is not installed for this user.');
    return connectToBroker(address, {
      log: this.services.log,
      proved: () => {
        this.#via = 'broker';
      },
      sees: (desktop) => {
        this.#desktop = desktop;
      },
    });
  }

  /** Starts the helper of Trust AI: by the broker where it is, else as a program of this runtime. */
  startHelper(program: LeaseOptions): HelperChild {
    if (this.reachable()) return this.connect();
    this.#via = 'powershell';
    this.#desktop = undefined;
    this.services.log.info('desktop helper selected', { via: this.#via });
    return this.services.supervisor.spawn(program);
  }

  noteSetup(report: BrokerReport): void {
    this.#setup = report;
  }

  /** The last input reached the lock screen or a prompt of Windows. */
  atSecureDesktop(): boolean {
    return this.#via === 'broker' && /^winlogon$/i.test(this.#desktop ?? '');
  }

  /** For an agent: why the lock screen is out of its reach; nothing when it isn't, or nobody knows. */
  setupNote(): string | undefined {
    if (this.platform !== 'win32' || this.#via === 'broker' || !this.#setup) return undefined;
    const { state, code } = this.#setup;
    if (state === 'installed') return undefined;
    if (state === 'other-user') {
      return "The Windows secure desktop (UAC prompts, the locked screen) is out of my reach in this Windows account: the desktop broker of this PC serves another Windows user, the one who set it up. Tamsel does not set it up again from here; in that user's Windows account these same tools reach it.";
    }
    const reasons = {
      later: 'the person chose Later',
      declined: 'Windows asked and got no Yes',
      unanswered: 'Windows asked and nobody answered in time',
      failed: `its setup failed${code === undefined ? '' : ` (exit ${code})`}`,
    };
    return `The Windows secure desktop (UAC prompts, the locked screen) is out of my reach on this PC: the desktop broker is not set up – ${reasons[state]}. Tamsel does not ask Windows again by itself. When I need it, the person sets it up on this PC in Settings › General (Set up) and confirms the Windows prompt (it names Tamsel); then these same tools reach it.`;
  }

  #reached(): BrokerAddress | undefined {
    return this.address ?? this.#installed();
  }

  #installed(): BrokerAddress | undefined {
    if (this.platform !== 'win32') return undefined;
    const folder = this.services.outside.env.ProgramFiles;
    // Only administrators write there, and only this user reads it.
    const key = folder && attempt(() => readFileSync(win32.join(folder, name, 'installation.key')));
    return key && key.length === keyBytes ? { pipe: `\\\\.\\pipe\\${name}`, key } : undefined;
  }
}
