import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import type { AppFacts, HostAdapter, HostNotice, PowerEvent } from '../../../common/desktop/host-adapter.ts';
import { addressOpener, pathOpener, startOpener } from './openers.ts';
import { PowerSource } from './power-source.ts';
import { loadRuntimeKey } from './runtime-key.ts';
import { seal, unseal } from './seal.ts';
import { StayAwake } from './stay-awake.ts';

interface HeadlessOptions {
  dataDir: string;
  resourcesDir: string;
  version: string;
  onNotify?(notice: HostNotice): void;
}

/** The host of a runtime started from the command line: no screen, and nobody at the keyboard. */
export class HeadlessHost implements HostAdapter {
  readonly keyHost = 'node';
  readonly ownWindow = false;
  readonly app: AppFacts;
  readonly #key: Buffer;
  readonly #power = new PowerSource();
  readonly #awake = new StayAwake();

  constructor(private readonly options: HeadlessOptions) {
    const { dataDir, resourcesDir, version } = options;
    this.app = { version, packaged: false, resourcesDir, dataDir, executable: process.execPath };
    this.#key = loadRuntimeKey(dataDir);
  }

  async encrypt(text: string): Promise<Uint8Array> {
    return seal(this.#key, text);
  }

  async decrypt(sealed: Uint8Array): Promise<string> {
    return unseal(this.#key, sealed);
  }

  async notify(notice: HostNotice): Promise<boolean> {
    this.options.onNotify?.(notice);
    return false;
  }

  async openExternal(address: string): Promise<void> {
    startOpener(addressOpener(address));
  }

  async openPath(path: string, reveal = false): Promise<void> {
    const target = reveal ? dirname(path) : path;
    if (existsSync(target)) startOpener(pathOpener(target));
  }

  onPower(listener: (event: PowerEvent) => void): () => void {
    return this.#power.listen(listener);
  }

  async idleSeconds(): Promise<number> {
    return 3600;
  }

  keepAwake(reason: string, onLost: (why: string) => void = () => {}): () => void {
    return this.#awake.hold(reason, onLost);
  }
}
