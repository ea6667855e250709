import { signal } from '@preact/signals';
import { type ComponentChildren, type FunctionComponent, h } from 'preact';
import { fetchCode } from '../foundation/link/fetch-code.ts';
import { Button } from './button.tsx';
import { Centered, EmptyState } from './empty-state.tsx';
import { Spinner } from './spinner.tsx';

/** Code that is fetched when it is first asked for. A view that asks renders again when it has come. */
export class Lazy<Code> {
  readonly #state = signal<{ code?: Code; failed?: true }>({});
  #started = false;

  constructor(private readonly load: () => Promise<Code>) {}

  get(): Code | undefined {
    if (!this.#started) {
      this.#started = true;
      fetchCode(
        this.load,
        (code) => (this.#state.value = { code }),
        () => (this.#state.value = { failed: true }),
      );
    }
    return this.#state.value.code;
  }

  get failed(): boolean {
    return this.#state.value.failed === true;
  }
}

/** Stands in the place of code that has not come. Some browsers ask for a failed script again only after a reload. */
export function Awaiting({ code }: { code: Lazy<unknown> }) {
  if (!code.failed)
    return (
      <Centered>
        <Spinner />
      </Centered>
    );
  return (
    <Centered>
      <EmptyState>Couldn't display this part.</EmptyState>
      <Button onClick={() => location.reload()}>Retry</Button>
    </Centered>
  );
}

/** A small view that few screens need: its code is fetched when it first renders, and `meanwhile` holds its place. */
export function lazyView<Props extends object>(
  load: () => Promise<FunctionComponent<Props>>,
  meanwhile?: (props: Props) => ComponentChildren,
): FunctionComponent<Props> {
  const code = new Lazy(load);
  return (props) => {
    const View = code.get();
    if (View) return h(View, props);
    return code.failed ? <Awaiting code={code} /> : meanwhile?.(props);
  };
}
