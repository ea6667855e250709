import { createSocket, type Socket } from 'node:dgram';
import { networkInterfaces } from 'node:os';
import type { Log, LogFields } from '../../../machine/log/log.ts';
import { defaultGateways, guessedGateways, type Interfaces } from './gateways.ts';
import { mapByNatPmp } from './nat-pmp.ts';
import { mapByUpnp } from './upnp.ts';

/** A port of the router that leads to one of this PC. */
export interface Mapping {
  /** Where devices elsewhere reach it. */
  url: string;
  via: 'nat-pmp' | 'upnp';
  /** In seconds. */
  lease: number;
  remove(): Promise<void>;
}

interface Outside {
  routes(): Promise<string[]>;
  interfaces(): Interfaces;
  udp(): Socket;
  fetch: typeof fetch;
}

/** What one attempt works with. */
export interface Attempt extends Pick<Outside, 'udp' | 'fetch'> {
  interfaces: Interfaces;
  /** In seconds. */
  lease: number;
  note(step: string, result: string, facts?: LogFields): void;
}

const leaseSeconds = 3600;

/** Asks the home's router to lead devices from outside to a port of this PC. */
export class PortMapper {
  readonly #outside: Outside;
  #lastOutcome = '';
  /** Attempts since the last logged one that ended as it did. */
  #quiet = 0;

  constructor(
    private readonly log: Log,
    outside: Partial<Outside> = {},
  ) {
    this.#outside = { routes: defaultGateways, interfaces: networkInterfaces, udp: newSocket, fetch, ...outside };
  }

  /** One attempt. It never fails: without a mapping, other ways to this PC remain. */
  async map(port: number): Promise<Mapping | undefined> {
    const steps: LogFields[] = [];
    const note: Attempt['note'] = (step, result, facts) => void steps.push({ step, ...facts, result });
    try {
      const interfaces = this.#outside.interfaces();
      const routes = await this.#outside.routes().catch(() => []);
      const gateways = routes.length > 0 ? routes : guessedGateways(interfaces);
      steps.push({ step: 'router', from: routes.length > 0 ? 'system' : 'guess', count: gateways.length });
      const attempt = { ...this.#outside, interfaces, lease: leaseSeconds, note };
      return (await mapByNatPmp(attempt, port, gateways)) ?? (await mapByUpnp(attempt, port, gateways));
    } catch (error) {
      note('failed', 'error', { error: error instanceof Error ? error.name : 'Error' });
      return undefined;
    } finally {
      this.#write(steps);
    }
  }

  /** An outcome is logged once, however often it comes again. */
  #write(steps: LogFields[]): void {
    const last = steps.at(-1);
    const outcome = `${last?.step} ${last?.result}`;
    if (outcome === this.#lastOutcome) {
      this.#quiet++;
      return;
    }
    const quiet = this.#quiet > 0 ? { quiet: this.#quiet } : {};
    for (const [index, step] of steps.entries())
      this.log.info('port mapping step', { ...step, ...(index === 0 && quiet) });
    this.#lastOutcome = outcome;
    this.#quiet = 0;
  }
}

function newSocket(): Socket {
  // A datagram that cannot be sent ends its own exchange.
  return createSocket('udp4')
    .on('error', () => {})
    .unref();
}
