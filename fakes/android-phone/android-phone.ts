import { spawn } from 'node:child_process';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { mkdtemp } from 'node:fs/promises';
import { type AddressInfo, createServer, type Server, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { escapeHtml } from '../../common/text/escape.ts';
import { encodePng } from '../../machine/png/png-codec.ts';
import { answerAdb } from './adb-wire.ts';

export interface ScreenElement {
  cls: string;
  text?: string;
  desc?: string;
  id?: string;
  bounds: [number, number, number, number];
  focused?: boolean;
  password?: boolean;
}

type Answer = string | Buffer | [code: number, output: string];

const programs = ['wm', 'input', 'am', 'monkey', 'dumpsys', 'uiautomator', 'screencap', 'settings', 'pm', 'getprop'];

/**
 * An Android phone for a real adb. Its command lines run in a real shell, so that quoting is judged; the programs that
 * they start act on the small phone that is this object.
 */
export class AndroidPhone {
  awake = true;
  locked = false;
  front = 'com.android.launcher3';
  width = 1080;
  height = 2400;
  elements: ScreenElement[] = [];
  /** What Android is at when the screen cannot be read. */
  animating = false;
  readonly settings = new Map<string, string>();
  /** All that was started, with its arguments. */
  readonly started: string[][] = [];
  readonly taps: string[] = [];
  /** Called before a program answers. */
  before: (name: string, args: string[]) => unknown = () => {};
  readonly #sockets = new Set<Socket>();

  private constructor(
    private readonly home: string,
    private readonly name: string,
    private readonly server: Server,
    private readonly answers: Server,
  ) {}

  static async start(name = 'Fake_Phone'): Promise<AndroidPhone> {
    const home = await mkdtemp(join(tmpdir(), 'phone-'));
    const phone = new AndroidPhone(home, name, createServer(), createServer({ allowHalfOpen: true }));
    await phone.#open();
    return phone;
  }

  get address(): string {
    return `127.0.0.1:${(this.server.address() as AddressInfo).port}`;
  }

  get typed(): string {
    return this.elements.find(({ focused }) => focused)?.text ?? '';
  }

  /** As when it leaves the network. */
  drop(): void {
    for (const socket of this.#sockets) socket.destroy();
  }

  close(): void {
    this.server.close();
    this.answers.close();
    this.drop();
    rmSync(this.home, { recursive: true, force: true });
  }

  async #open(): Promise<void> {
    const [bin, data, socketPath] = ['bin', 'data', 'socket'].map((name) => join(this.home, name)) as [
      string,
      string,
      string,
    ];
    for (const folder of [bin, data]) mkdirSync(folder);
    for (const program of programs) {
      const script = `#!${process.execPath}
const socket = require('net').connect(${JSON.stringify(socketPath)}), output = []
socket.end(JSON.stringify([${JSON.stringify(program)}, ...process.argv.slice(2)]))
socket.on('data', (data) => output.push(data)).on('end', () => {
  const all = Buffer.concat(output)
  process.stdout.write(all.subarray(1), () => process.exit(all[0]))
})`;
      writeFileSync(join(bin, program), script, { mode: 0o755 });
    }
    this.answers.on('connection', async (socket) => {
      const sent: Buffer[] = [];
      socket.on('error', () => {}).on('data', (data) => sent.push(data));
      await new Promise((resolve) => socket.once('end', resolve));
      const [name = '', ...args] = JSON.parse(Buffer.concat(sent).toString()) as string[];
      await this.before(name, args);
      this.started.push([name, ...args]);
      const answer = await this.#run(name, args);
      const [code, output] = Array.isArray(answer) ? answer : ([0, answer] as const);
      socket.end(Buffer.concat([Buffer.of(code), Buffer.from(output as string)]));
    });
    const env = { PATH: `${bin}:/usr/bin:/bin` };
    const run = (line: string) =>
      spawn('/bin/sh', ['-c', line.replaceAll('/data/local/tmp', data)], { env, cwd: this.home });
    this.server.on('connection', (socket) => {
      this.#sockets.add(socket);
      socket.on('close', () => this.#sockets.delete(socket));
      answerAdb(socket, this.name, run);
    });
    const listening = (server: Server, at: string | number) =>
      new Promise<void>((resolve) => {
        if (typeof at === 'string') server.listen(at, resolve);
        else server.listen(at, '127.0.0.1', resolve);
      });
    await Promise.all([listening(this.answers, socketPath), listening(this.server, 0)]);
  }

  #run(name: string, args: string[]): Answer | Promise<Answer> {
    switch (name) {
      case 'wm':
        return `Physical size: ${this.width}x${this.height}\n`;
      case 'input':
        return this.#input(args);
      case 'am':
        return this.#openLink(args);
      case 'monkey':
        return this.#launch(args[args.indexOf('-p') + 1] ?? '');
      case 'dumpsys':
        return this.#state(args);
      case 'uiautomator':
        return this.#dump(args[1] ?? '');
      case 'screencap':
        return this.#picture();
      case 'settings':
        return this.#setting(args);
      case 'pm':
        return args[0] === 'list' ? 'package:com.example.shop\npackage:com.android.settings\n' : 'Success\n';
      default:
        return args[0] === 'ro.product.model' ? `${this.name}\n` : '14\n';
    }
  }

  #input([kind, ...args]: string[]): string {
    const focused = this.elements.find((element) => element.focused);
    if (kind === 'text' && focused) focused.text = (focused.text ?? '') + asAndroidReads(args[0] ?? '');
    if (kind === 'keyevent' && args[0] === 'KEYCODE_ENTER' && focused) focused.text = `${focused.text ?? ''}\n`;
    if (kind === 'tap') {
      const [x = 0, y = 0] = args.map(Number);
      const isHit = ({ bounds: [left, top, right, bottom] }: ScreenElement) =>
        x >= left && x < right && y >= top && y < bottom;
      const hit = this.elements.findLast(isHit);
      this.taps.push(hit?.desc ?? hit?.text ?? `${x},${y}`);
    }
    return '';
  }

  /** A link that no app takes is an error, and yet a success. */
  #openLink(args: string[]): string {
    const url = args[args.indexOf('-d') + 1] ?? '';
    const intent = `Starting: Intent { act=android.intent.action.VIEW dat=${url} }\n`;
    if (url.includes('nobody'))
      return `${intent}Error: Activity not started, unable to resolve Intent { dat=${url} }\n`;
    this.front = 'com.android.chrome';
    return intent;
  }

  #launch(name: string): Answer {
    if (!name.startsWith('com.')) return [252, '** No activities found to run, monkey aborted.\n'];
    this.front = name;
    return 'Events injected: 1\n';
  }

  #state(args: string[]): string {
    if (args.includes('power')) return `  mWakefulness=${this.awake ? 'Awake' : 'Asleep'}\n`;
    if (args.includes('policy')) return `    KeyguardServiceDelegate\n      showing=${this.locked}\n`;
    if (args.includes('battery')) return '  level: 50\n  scale: 200\n';
    if (args.includes('display')) return `Display Power: state=${this.awake ? 'ON' : 'OFF'}\n`;
    return `  mCurrentFocus=Window{1a2b3c u0 ${this.front}/${this.front}.Main}\n`;
  }

  #dump(path: string): Answer {
    if (this.animating) return [1, 'ERROR: could not get idle state.\n'];
    const page: ScreenElement = { cls: 'View', bounds: [0, 0, this.width, this.height] };
    const nodes = [page, ...this.elements].map((element) => this.#node(element));
    writeFileSync(path, `<?xml version='1.0' encoding='UTF-8'?><hierarchy rotation="0">${nodes.join('')}</hierarchy>`);
    return `UI hierchary dumped to: ${path}\n`;
  }

  #node({
    cls,
    text: words = '',
    desc = '',
    id = '',
    bounds,
    focused = false,
    password = false,
  }: ScreenElement): string {
    const [left, top, right, bottom] = bounds;
    const attributes = {
      text: words,
      'resource-id': id && `${this.front}:id/${id}`,
      class: `android.widget.${cls}`,
      package: this.front,
      'content-desc': desc,
      clickable: /Button|EditText/.test(cls),
      enabled: true,
      focused,
      password,
      bounds: `[${left},${top}][${right},${bottom}]`,
    };
    const written = Object.entries(attributes).map(([name, value]) => `${name}="${escapeHtml(String(value))}"`);
    return `<node ${written.join(' ')} />`;
  }

  #picture(): Promise<Buffer> {
    const { width, height } = this;
    return encodePng({ width, height, channels: 3, pixels: Buffer.alloc(width * height * 3, 200) });
  }

  #setting([action, namespace, key, value = '']: string[]): string {
    const name = `${namespace}/${key}`;
    if (action === 'put') this.settings.set(name, value);
    return action === 'get' ? `${this.settings.get(name) ?? 'null'}\n` : '';
  }
}

/** Its `input` takes "%s" for a blank. */
function asAndroidReads(given: string): string {
  return given.replaceAll('%s', ' ');
}
