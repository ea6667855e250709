import type { HandsArgs, HandsGuard, HandsOp, HandsResults } from '../../../common/desktop/hands.ts';
import { appKey } from '../../../common/security/security-settings.ts';
import type { LeaseOptions } from '../../../machine/processes/process-lease.ts';
import { computerGuard } from '../../security/gate/computer-guard.ts';
import type { Services } from '../../services.ts';
import type { HelperCallOptions, HelperClient } from './helper-client.ts';
import { protectedDesktopError } from './helper-errors.ts';
import { type HelperChild, HelperProcess } from './helper-process.ts';
import { helperProgram } from './helper-program.ts';

export interface HelperRouteOptions {
  services: Pick<Services, 'supervisor' | 'log' | 'paths' | 'outside' | 'security' | 'host'>;
  platform?: NodeJS.Platform;
  /** Whether Windows' own prompts and its lock screen are out of reach now. */
  secure?(): boolean;
  /** Starts the helper of Trust AI on Windows with the rights of the desktop broker. */
  spawn?(options: LeaseOptions): HelperChild;
  /** Takes the place of both. */
  helper?: HelperClient;
}

/** On Windows, each security mode has a helper of its own. */
export class HelperRoute implements HelperClient {
  #trusted?: HelperClient;
  #secure?: HelperClient;

  constructor(private readonly options: HelperRouteOptions) {}

  async call<Op extends HandsOp>(op: Op, args: HandsArgs[Op], options?: HelperCallOptions): Promise<HandsResults[Op]> {
    const wasSecure = this.#isSecure();
    const result = await this.#helper(wasSecure).call(op, args, options);
    // The mode was changed meanwhile.
    if (!wasSecure && this.#isSecure()) throw protectedDesktopError();
    return result;
  }

  running(): boolean {
    return this.#helper(this.#isSecure()).running();
  }

  async dispose(): Promise<void> {
    await Promise.all([...new Set([this.#trusted, this.#secure])].map((helper) => helper?.dispose()));
  }

  #isSecure(): boolean {
    return this.options.secure?.() ?? false;
  }

  #helper(secure: boolean): HelperClient {
    const { helper } = this.options;
    if (secure) return (this.#secure ??= helper ?? this.#create(true));
    return (this.#trusted ??= helper ?? this.#create(false));
  }

  #create(secure: boolean): HelperClient {
    const { services, spawn, platform = process.platform } = this.options;
    const { supervisor, log, paths, outside } = services;
    return new HelperProcess({
      supervisor,
      log,
      program: helperProgram(platform, { resources: paths.resources, env: outside.env }, secure),
      spawn: secure ? undefined : spawn,
      mayAsk: () => secure || !this.#isSecure(),
      guard: () => guardOf(services),
    });
  }
}

/** When the settings cannot be read, no program may be operated. */
function guardOf({ security, host }: HelperRouteOptions['services']): HandsGuard {
  const own = [host.app.pid, process.pid, process.ppid];
  try {
    return computerGuard(security.current(), own, security.openApps());
  } catch {
    return { appPids: own.filter((pid) => pid !== undefined), apps: [] };
  }
}

/** The programs with an open window, for the person to choose from. */
export async function openAppNames(helper: HelperClient): Promise<string[]> {
  const windows = await helper.call('windows', {}).catch(() => []);
  return [...new Set(windows.filter(({ app }) => !app).map((window) => appKey(window.process)))].filter(Boolean).sort();
}
