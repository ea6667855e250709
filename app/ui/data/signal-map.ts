import { batch, computed, type Signal, signal } from '@preact/signals';

/** A map whose readers follow only the keys they ask for, so a change costs the same however many there are. */
export class SignalMap<Value> {
  readonly #values = new Map<string, Value>();
  readonly #cells = new Map<string, Signal<Value | undefined>>();
  readonly #version = signal(0);
  readonly #watchers = new Set<(key: string) => void>();

  /** Follows every key. */
  readonly list = computed((): readonly Value[] => (this.#version.value ? [...this.#values.values()] : []));

  get(key: string): Value | undefined {
    const cell = this.#cells.get(key) ?? signal(this.peek(key));
    this.#cells.set(key, cell);
    return cell.value;
  }

  has(key: string): boolean {
    return this.get(key) !== undefined;
  }

  peek(key: string): Value | undefined {
    return this.#values.get(key);
  }

  set(key: string, value: Value): void {
    this.#values.set(key, value);
    this.#changed(key);
  }

  delete(key: string): void {
    if (this.#values.delete(key)) this.#changed(key);
  }

  replace(values: ReadonlyMap<string, Value>): void {
    batch(() => {
      for (const key of this.#values.keys()) if (!values.has(key)) this.delete(key);
      for (const [key, value] of values) if (this.peek(key) !== value) this.set(key, value);
    });
  }

  /** Tells every key that there is, and from then on each that changes. */
  watch(watcher: (key: string) => void): void {
    this.#watchers.add(watcher);
    batch(() => {
      for (const key of this.#values.keys()) watcher(key);
    });
  }

  #changed(key: string): void {
    batch(() => {
      const cell = this.#cells.get(key);
      if (cell) cell.value = this.peek(key);
      this.#version.value = this.#version.peek() + 1;
      for (const watcher of this.#watchers) watcher(key);
    });
  }
}
