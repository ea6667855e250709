// The desktop process as a test starts it: its window is real, and the test plays the desktop around it.
import { join } from 'node:path';
import { keyringTexts } from '../../../common/desktop/keyring-texts.ts';
import { LinuxShell } from '../../../desktop/platform/linux/linux-shell.ts';
import { X11Screens } from '../../../desktop/platform/linux/services/screen/screens.ts';
import { startRuntimeChild } from '../../../desktop/platform/node/start-runtime-child.ts';
import type { DesktopServices, MenuEntry } from '../../../desktop/platform/services.ts';
import type { Shell, ShellPage } from '../../../desktop/platform/shell.ts';
import { Desk } from '../../../desktop/platform/x11/desk.ts';
import { startDesktop } from '../../../desktop/start-desktop.ts';
import { seal, unseal } from '../../../runtime/storage/host/seal.ts';
import { distDir } from '../../../scripts/folders.ts';
import { playedShortcuts } from './played-shortcuts.ts';

const { env } = process;
const dataDir = env.TEST_COMPANY ?? '';
const key = Buffer.alloc(32, 7);
const chosen: string[] = [];
let menu: Exclude<MenuEntry, 'line'>[] = [];

const tell = (event: string, text = '') => process.send?.([event, text]);

const desk = await Desk.connect(env.DISPLAY ?? '');
const services: DesktopServices = {
  opener: { link: async (address) => void tell('link', address), path: async (path) => void tell('path', path) },
  dialogs: {
    async ask({ message, buttons, cancel }) {
      tell('asked', message);
      const answer = buttons.indexOf(chosen.shift() ?? '');
      return answer < 0 ? cancel : answer;
    },
    choose: async () => chosen.splice(0),
  },
  power: { onEvent: () => () => {} },
  clipboard: { write: async () => {} },
  beep() {},
  keyring: {
    problem: async () => (env.TEST_KEYRING === 'none' ? keyringTexts.none : undefined),
    encrypt: async (text) => seal(key, text),
    decrypt: async (sealed) => unseal(key, sealed),
  },
  notices: {
    show({ title, body }) {
      tell('notice', `${title}: ${body}`);
      return { close() {} };
    },
  },
  tray: {
    show() {},
    hide() {},
    setText: (text) => void tell('tray', text),
    setMenu: (entries) => (menu = entries.filter((entry) => entry !== 'line')),
    isSeen: async () => true,
  },
  shortcuts: playedShortcuts(desk),
  screens: env.OSTREL_TEST_BUBBLE ? new X11Screens(desk) : undefined,
};

/** Lets the test see what the page shows. Its content policy keeps it from running other code. */
const eyes = `desktopApi = { install: ((install) => (shell) => {
  install(shell);
  const field = () => document.querySelector('main textarea, main [role=textbox]');
  const presses = new Set();
  const lastPlace = {};
  let [found, foundBy, touched] = [];
  addEventListener('pointerdown', ({ target }) => (touched = target), true);
  let ended;
  const looks = {
    atChat(id) {
      location.hash = '#/chat/' + id;
      field()?.focus();
      return field() !== null && document.activeElement === field();
    },
    typed: (text) => [field()?.value, field()?.textContent].includes(text),
    atText(value) {
      const text = document.querySelector('.pane-content textarea');
      text?.focus();
      return text?.value === value && document.activeElement === text;
    },
    finds(name, number) {
      const nameOf = (element) => (element.ariaLabel ?? (element.labels?.[0] ?? element).textContent).trim();
      const placeOf = (element) => {
        element.scrollIntoView({ block: 'nearest' });
        const { left, top, width, height } = element.getBoundingClientRect();
        const [x, y] = [Math.round(left + width / 2), Math.round(top + height / 2)];
        return width > 0 && element.contains(document.elementFromPoint(x, y)) ? [[x + ',' + y, element]] : [];
      };
      const [[place, element] = []] = [...document.querySelectorAll('a, button, input, textarea, p, [role]')]
        .filter((element) => nameOf(element).startsWith(name) && !element.disabled)
        .sort((one, other) => nameOf(one).length - nameOf(other).length)
        .flatMap(placeOf);
      const rests = place !== undefined && lastPlace[number] === place;
      lastPlace[number] = place;
      // The test asks again until it has the answer, which may be after its press.
      if (rests && foundBy !== number) [found, foundBy, touched] = [element, number];
      return rests && place;
    },
    felt() {
      // The press has led to a page that begins anew, such as that of a company just joined.
      if (!found) return 'found';
      return touched !== undefined && (found.contains(touched) ? 'found' : 'other');
    },
    shows: (selector) => document.querySelector(selector) !== null,
    calls(title) {
      shell.send('bubble:call', { conversationId: '1.1.9', title });
      return true;
    },
    hungUp: (chat) => ended === chat,
    pressed(selector, number) {
      const button = document.querySelector(selector + ':enabled');
      if (button && !presses.has(number)) button.click();
      if (button) presses.add(number);
      return presses.has(number);
    },
  };
  shell.onMessage((channel, [number, look, value]) => {
    if (channel === 'bubble:end-call') ended = number;
    if (channel === 'test:look') shell.send('test:seen', [number, looks[look](value, number)]);
  });
})(desktopApi.install) }`;
let page: ShellPage | undefined;

const pageScripts = join(distDir, 'desktop', 'page');
const linux = new LinuxShell({
  env,
  profile: join(dataDir, 'browser'),
  pageScripts,
  agentProfiles: join(dataDir, 'browser-profiles'),
});
const shell: Shell = {
  platform: 'linux',
  services,
  async openWindow(options) {
    const window = await linux.openWindow({ ...options, desktopApi: `${options.desktopApi};${eyes}` });
    page = window.page;
    page.onMessage((channel, [seen]) => void (channel === 'test:seen' && tell('seen', String(seen))));
    return window;
  },
  webTabs: (window, options) => linux.webTabs(window, options),
  openFloating: (options) => linux.openFloating(options),
  openWorkshop: (options) => linux.openWorkshop(options),
  wantAgentWindow: (profile, wanted) => linux.wantAgentWindow(profile, wanted),
  startRuntime: startRuntimeChild,
  close: () => linux.close(),
};

process.on('message', (asked: { press?: string; chosen?: string; look?: unknown[] }) => {
  const { press, look } = asked;
  if (asked.chosen) chosen.push(asked.chosen);
  if (press) menu.find(({ label }) => label === press)?.run?.();
  if (look) page?.send('test:look', look);
});
process.on('disconnect', () => process.exit(1));
await startDesktop({
  shell,
  appDir: distDir,
  app: { version: '1.0.0', packaged: false, dataDir, executable: process.execPath, pid: process.pid },
  company: 'studio',
  background: false,
  env,
  languages: ['en'],
  again: { program: process.execPath, args: [] },
  operations: {},
  recordQuit(by) {
    tell('quit', by);
    return by;
  },
  exit: (code) => process.exit(code),
});
tell('started');
