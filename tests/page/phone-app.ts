import type { Page, WebSocketRoute } from 'playwright-core';
import type { ScriptedLink } from '../devices/scripted-device.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { newProfile, phoneScreen } from './browser.ts';

type Row = Record<string, unknown>;

export interface WireUnit {
  k: string;
  id: string;
  v: string;
  at: number;
  s: Row | null;
}

export const redDot =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAUAAAAFCAYAAACNbyblAAAAHElEQVQI12P4//8/w38GIAXDIBKE0DHxgljNBAAO9TXL0Y4OHwAAAABJRU5ErkJggg==';

/** Plays the Android app in the page: it carries the page's frames to the runtime, while its link is up. */
function hostPage({ token, screenshot }: { token: string; screenshot: string }) {
  const posted: Record<string, unknown>[] = [];
  let socket: WebSocket | undefined;
  const port = {
    posted,
    onmessage: (_: { data: string }) => {},
    tell: (message: object) => port.onmessage({ data: JSON.stringify(message) }),
    postMessage(json: string) {
      const message = JSON.parse(json);
      posted.push(message);
      if (message.t === 'link') socket?.send(JSON.stringify(message.f));
      if (message.t === 'frame') port.tell({ t: 'frame', key: message.key, ok: true });
      if (message.t === 'shot') port.tell({ t: 'shot', data: screenshot });
      if (message.t === 'ready') port.link(!sessionStorage.getItem('phone.offline'));
    },
    link(up: boolean, code?: number) {
      socket?.close();
      socket = undefined;
      sessionStorage.setItem('phone.offline', up ? '' : 'yes');
      if (!up) return port.tell({ t: 'link.state', up, code });
      const opening = new WebSocket(`ws://${location.host}/ws`);
      opening.onmessage = ({ data }) => port.tell({ t: 'link', f: JSON.parse(data) });
      opening.onopen = () => {
        socket = opening;
        opening.send(JSON.stringify({ protocol: 1, token, client: 'pwa' }));
        port.tell({ t: 'link.state', up });
      };
    },
    /** Asks the page what a PC asks a phone. */
    async ask(method: string, params: unknown) {
      const id = `pc${posted.length}.${Math.random()}`;
      port.tell({ t: 'link', f: { id, method, params } });
      for (;;) {
        const reply = posted.find(({ t, f }) => t === 'link' && (f as { id: unknown }).id === id);
        if (reply) return reply.f;
        await new Promise((resolve) => setTimeout(resolve, 10));
      }
    },
  };
  Object.assign(globalThis, { tamselPhone: port });
}

type Port = typeof globalThis.tamselPhone & {
  posted: Row[];
  tell(message: object): void;
  link(up: boolean, code?: number): void;
  ask(method: string, params: unknown): Promise<{ result?: unknown; error?: unknown }>;
};

/** In the place of the page's own connection: the link of a phone that belongs to the company. */
async function carry(socket: WebSocketRoute, dial: () => Promise<ScriptedLink>): Promise<void> {
  const dialling = dial();
  // The first frame is the page's token, which no phone sends. The app holds the PC's frames back until the page speaks.
  let isFirst = true;
  const speaks = new Promise<void>((resolve) =>
    socket.onMessage((frame) => {
      if (isFirst) isFirst = false;
      else void dialling.then((link) => link.send(String(frame))).then(() => resolve());
    }),
  );
  socket.onClose(() => void dialling.then((link) => link.socket.close()));
  const link = await dialling;
  await speaks;
  try {
    for (;;) socket.send(JSON.stringify(await link.receive()));
  } catch {
    await socket.close();
  }
}

/** The page inside the phone's app. */
export class PhoneApp {
  static async open(
    runtime: Pick<RuntimeProcess, 'url' | 'token'>,
    route = '/chats',
    screen = phoneScreen,
    dial?: () => Promise<ScriptedLink>,
  ): Promise<PhoneApp> {
    const page = await (await newProfile(screen)).newPage();
    if (dial) await page.routeWebSocket(/\/ws$/, (socket) => void carry(socket, dial));
    await page.addInitScript(hostPage, { token: runtime.token, screenshot: redDot });
    await page.goto(`${runtime.url}/#${route}`);
    return new PhoneApp(page);
  }

  private constructor(readonly page: Page) {}

  tell(message: object): Promise<void> {
    return this.page.evaluate((told) => (globalThis.tamselPhone as Port).tell(told), message);
  }

  link(up: boolean, code?: number): Promise<void> {
    return this.page.evaluate(([on, why]) => (globalThis.tamselPhone as Port).link(on, why), [up, code] as const);
  }

  ask(method: string, params?: unknown): Promise<{ result?: unknown; error?: unknown }> {
    return this.page.evaluate(([name, sent]) => (globalThis.tamselPhone as Port).ask(name, sent), [
      method,
      params,
    ] as const);
  }

  /** What the page has posted of a kind. */
  posted(kind: string): Promise<Row[]> {
    return this.page.evaluate((t) => (globalThis.tamselPhone as Port).posted.filter((one) => one.t === t), kind);
  }

  /** The requests that the page has sent to the PC. */
  async sent(method: string): Promise<Row[]> {
    const frames = (await this.posted('link')).map(({ f }) => f as Row);
    return frames.filter((frame) => frame.method === method);
  }
}

const tables = ['people', 'conversations', 'agents', 'tasks', 'messages'];
const ownToPc = ['last_message_at', 'last_seq', 'seq', 'client_id', 'instructions', 'status_note'];

/** All that a PC sends a new phone: its rows without what is the PC's own, each with a version of its own. */
export function unitsOf(runtime: RuntimeProcess, counter = 1): WireUnit[] {
  return runtime.withData((db) => {
    const read = (chat: unknown) =>
      db.get(
        `SELECT id FROM messages WHERE conversation_id = :chat AND seq <=
           (SELECT read_seq FROM members WHERE conversation_id = :chat AND member_id = 'human')
         ORDER BY seq DESC LIMIT 1`,
        { chat: String(chat) },
      )?.id;
    const rows = tables.flatMap((k) =>
      db.all(`SELECT * FROM ${k}`).map((row): [string, Row] => {
        const s: Row = Object.fromEntries(Object.entries(row).filter(([column]) => !ownToPc.includes(column)));
        if (k === 'conversations') {
          const members = db.all('SELECT * FROM members WHERE conversation_id = ?', [String(row.id)]);
          s.members = members.map(({ conversation_id: _, read_seq: __, ...member }) => member);
        }
        return [k, s];
      }),
    );
    const reads = rows.flatMap(([k, { id }]): [string, Row][] => {
      const line = k === 'conversations' && read(id);
      return line ? [['reads', { id, reads: [['human', line]] }]] : [];
    });
    return [...rows, ...reads].map(([k, s], n) => {
      const { id, ...reads } = s;
      return { k, id: String(id), v: `1.1.${counter + n}`, at: Date.now(), s: k === 'reads' ? reads : s };
    });
  });
}
