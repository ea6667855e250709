import { cpSync } from 'node:fs';
import os from 'node:os';
import { onTestFinished, vi } from 'vitest';
import type { CallerScope } from '../../../common/rpc.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { servicesIn } from '../../../tests/support/test-services.ts';
import type { Engine } from '../../engines/contract/engine.ts';
import type { EngineRequest, EngineResult } from '../../engines/contract/engine-request.ts';
import { EngineRegistry } from '../../engines/engine-registry.ts';
import { FakeEngine } from '../../engines/fake/fake-engine.ts';
import { ensureDemoAccount } from '../../models/accounts/start-accounts.ts';
import type { Services } from '../../services.ts';
import { reconcile } from '../../start/reconcile.ts';
import { runShutdownSteps } from '../../start/run-shutdown-steps.ts';
import { shutdownSteps } from '../../start/shutdown-steps.ts';
import { LiveWorkMirror } from '../../sync/far/live/live-work-mirror.ts';
import type { CompanyOfMembers, PlayedPc } from '../../sync/members/company-of-members.test-support.ts';
import { AgentMoves } from '../../sync/moves/agent-moves.ts';
import { rearmSchedules } from '../../tasks/schedules/rearm-schedules.ts';
import { Ownership } from '../../tasks/watch/ownership.ts';
import type { ToolRun } from '../../tools/tool-context.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { Dispatcher } from '../dispatcher.ts';
import { RunningTurns } from '../running-turns.ts';
import type { Steered } from './agents-mind.test-support.ts';

/** What plays the models, and the world outside. */
export interface World {
  think(pc: WorkingPc, request: EngineRequest): Promise<EngineResult>;
  steer(runId: string, steered: Steered): boolean;
  recall(taken: () => void): boolean;
  /** An agent asks a shop for the state of an order. */
  find(item: string): string;
  /** An agent orders there. */
  ship(pc: WorkingPc, item: string, call: ToolRun): void;
}

/** A PC with all that works on it. It can be killed after any write, and starts with what its data folder held then. */
export class WorkingPc {
  /** Copied in the moment of the kill. */
  #left?: string;
  #commitsLeft = Infinity;
  /** Its lid is closed. */
  isAsleep = false;
  /** Without a network, it takes nobody for being away, and reaches no model. */
  hasNetwork = true;
  #ended?: Promise<void>;
  #stops: (() => void)[] = [];

  constructor(
    public played: PlayedPc,
    private readonly company: CompanyOfMembers,
    private readonly world: World,
  ) {}

  get name(): string {
    return this.played.name;
  }

  get services(): Services {
    return this.played.services;
  }

  get isDead(): boolean {
    return this.#left !== undefined;
  }

  /** As its window, unless told otherwise. */
  ask(method: string, params: object, scope: CallerScope = callers.window) {
    this.wake();
    return callMethod(this.services, method, params, scope);
  }

  async start(): Promise<void> {
    const { services, world } = this;
    onTestFinished(() => this.#close(services));
    const { sync } = services;
    const steer: Engine['steer'] = async (runId, text, taken, haste) =>
      !this.isDead && world.steer(runId, { text, taken, haste });
    const recall: Engine['recall'] = (taken) => !this.isDead && world.recall(taken);
    const think = (request: EngineRequest) => world.think(this, request);
    const engine = Object.assign(new FakeEngine(think), {
      steer,
      recall,
      steerConfirms: true,
      caps: { dynamicTools: true },
    });
    services.engines = new EngineRegistry({ fake: () => engine });
    services.tools.register({
      name: 'shop.order',
      description: 'Orders an item.',
      inputSchema: { type: 'object', properties: { item: { type: 'string' } }, required: ['item'] },
      category: 'write_local',
      does: 'adds',
      shows: 'theirs',
      needs: {},
      describe: ({ item }) => ({ summary: `Order ${item}`, reversible: false, external: true }),
      run: ({ item }, call) => {
        if (!this.isDead) world.ship(this, String(item), call);
        return `${item} is on its way.`;
      },
    });
    services.tools.register({
      name: 'shop.post',
      description: 'Orders an item by a letter.',
      inputSchema: { type: 'object', properties: { item: { type: 'string' } }, required: ['item'] },
      category: 'communicate',
      does: 'sends',
      shows: 'theirs',
      needs: { gate: 'message' },
      describe: ({ item }) => ({ summary: `Post ${item}`, reversible: false, external: true }),
      run: ({ item }, call) => {
        if (!this.isDead) world.ship(this, String(item), call);
        return `${item} is on its way.`;
      },
    });
    services.tools.register({
      name: 'shop.find',
      description: 'Says whether an item was ordered.',
      inputSchema: { type: 'object', properties: { item: { type: 'string' } }, required: ['item'] },
      category: 'read',
      does: 'reads',
      shows: 'inside',
      needs: {},
      describe: () => reversibleEffect('Look'),
      run: ({ item }) => world.find(String(item)),
    });
    const place = () => rearmSchedules(services);
    const seen = (status: 'online' | 'offline') => (id: string) => {
      services.pcs.store.seen(id, status, services.clock.now());
      services.pcs.emit(id);
    };
    sync.moves = new AgentMoves(services, this.played.timers, () => this.hasNetwork);
    services.workStop.restore();
    const mirror = new LiveWorkMirror(services, this.played.timers);
    this.#stops = [
      () => mirror.stop(),
      sync.links.join({ online: (id) => mirror.linkUp(id), offline: (id) => mirror.linkDown(id) }),
      sync.links.join({ online: place, offline: place }),
      sync.links.join({ online: seen('online'), offline: seen('offline') }),
      sync.ledger.start(),
      sync.moves.start(),
      services.workStop.start(),
    ];
    const { runIds } = reconcile(services);
    services.ownership = new Ownership(services, this.played.timers);
    services.ownership.recover({ interruptedRuns: runIds });
    this.#stops.push(services.ownership.start());
    await this.addAccount();
    services.turns = new RunningTurns(services, { ramGate: { acquire: async () => () => {} } });
    services.dispatcher = new Dispatcher(services);
    services.scheduler.start();
    services.dispatcher.start();
    this.#watchCommits();
  }

  /** Unless it has one. */
  async addAccount(): Promise<void> {
    await ensureDemoAccount(this.services);
    await this.services.catalog.refresh({ force: true });
  }

  /** Time has passed. */
  look(): void {
    if (this.isDead || this.isAsleep) return;
    this.services.scheduler.tick('manual');
    this.services.dispatcher.retryHeld();
  }

  sleep(): void {
    if (this.isDead || this.isAsleep) return;
    this.isAsleep = true;
    this.played.sleep();
  }

  /** Its person opens it. Until it meets the others, it knows nothing of what they did meanwhile. */
  wake(): void {
    if (!this.isAsleep) return;
    this.isAsleep = false;
    const uptime = vi.spyOn(os, 'uptime').mockReturnValue(os.uptime() + 60);
    this.services.turns.runner.sleep.look();
    uptime.mockRestore();
    this.services.sync.moves.woke();
    this.played.wake();
  }

  /** Right after so many more writes, before anything that follows them. */
  killAfter(commits: number): void {
    if (!this.isDead) this.#commitsLeft = commits;
  }

  kill(): void {
    if (this.isDead) return;
    this.isAsleep = false;
    const { played, services } = this;
    this.#left = tempFolder();
    this.#commitsLeft = Infinity;
    cpSync(services.paths.data, this.#left, { recursive: true });
    played.kill();
    // What still runs of it works on in the old folder, where nobody looks.
    this.#ended = this.#close(services);
  }

  async restart(): Promise<void> {
    if (!this.#left) return;
    const { company } = this;
    await this.#ended;
    const services = await servicesIn(this.#left, this.services.outside, { now: () => company.clock.now() });
    this.#left = undefined;
    this.played = company.restart(this.played, services);
    await this.start();
  }

  async #close(services: Services): Promise<void> {
    if (!services.db.isOpen) return;
    for (const stop of this.#stops.splice(0)) stop();
    await runShutdownSteps(shutdownSteps({ ...services }), memoryLog());
  }

  #watchCommits(): void {
    const { db } = this.services;
    const run = db.run.bind(db);
    db.run = (sql, params) => {
      const result = run(sql, params);
      if (!db.raw.inTransaction && !this.isDead && --this.#commitsLeft <= 0) this.kill();
      return result;
    };
  }
}
