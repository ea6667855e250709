import type { PageAnswer, Serve, Workshop } from '../shell.ts';

interface Asked {
  method?: string;
  body?: string | Uint8Array;
  type?: string;
}

/** Unseen pages whose part the test plays. */
export class FakeWorkshops {
  opened = 0;
  closed = 0;
  /** The address that was loaded last. */
  address = '';
  /** The window dies. */
  crash = () => {};
  #serve: Serve = async () => ({ status: 500 });

  readonly open = async (serve: Serve): Promise<Workshop> => {
    this.opened++;
    this.#serve = serve;
    return {
      load: async (address) => void (this.address = address),
      pdf: async () => new Uint8Array(),
      onGone: (listener) => {
        this.crash = listener;
        return () => {};
      },
      destroy: () => void this.closed++,
    };
  };

  /** As the page asks, from where it is. */
  ask(path: string, { method = 'GET', body, type = '' }: Asked = {}): Promise<PageAnswer> {
    const url = new URL(path, this.address).href;
    return this.#serve({ method, url, headers: { 'content-type': type }, body: body ? Buffer.from(body) : undefined });
  }

  async post(path: string, body: object | Uint8Array = {}): Promise<number> {
    const bytes = body instanceof Uint8Array ? body : JSON.stringify(body);
    return (await this.ask(path, { method: 'POST', body: bytes })).status;
  }
}
