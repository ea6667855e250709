import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Box, HandsArgs, WindowRecord } from '../../../../common/desktop/hands.ts';
import type { UiNode } from '../../../../common/desktop/ui-node.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { toolsOf } from '../../../../tests/support/call-tool.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { testCompany } from '../../../../tests/support/test-company.ts';
import { ComputerUse } from '../../computer-use.ts';
import { ScriptedHelper } from '../../scripted-helper.test-support.ts';
import { readRecorderAnswer } from './run-recorder.ts';

const bank: WindowRecord = {
  hwnd: 7,
  title: 'Bank',
  process: 'bank.exe',
  pid: 9,
  foreground: true,
  rect: [100, 50, 300, 400],
};

/** The digits 1 to 9, and a window around them. */
function keypad(digits = '123456789'): UiNode[] {
  const node = { d: 1, p: 0, patterns: ['invoke'] };
  return [...digits].map((name, at) => {
    const rect: Box = [120 + (at % 3) * 90, 90 + Math.floor(at / 3) * 90, 80, 80];
    return { ...node, rid: name, role: 'button', name, rect };
  });
}

/** A Windows PC on which the recorder prints what the test says. */
async function windowsPc(...strokes: object[]) {
  const { services, mara } = await testCompany();
  const folder = tempFolder();
  mkdirSync(join(folder, 'computer'));
  writeFileSync(join(folder, 'computer', 'windows-record.ps1'), '');
  const program = join(folder, 'powershell.exe');
  const answer = JSON.stringify({ result: 'done', strokes });
  writeFileSync(program, `#!/bin/sh\necho 'WARNING: slow'\necho '${answer}'\n`);
  chmodSync(program, 0o755);
  const screen = { nodes: keypad(), windows: [bank], pressed: 0 };
  const helper = new ScriptedHelper({
    windows: () => screen.windows,
    tree: () => ({ title: 'Bank', nodes: screen.nodes, truncated: false }),
    focus_window: { focused: true },
    focused: { nodes: [] },
    path() {
      screen.pressed += 1;
      return {};
    },
  });
  const spawn: typeof services.supervisor.spawn = services.supervisor.spawn.bind(services.supervisor);
  services.supervisor.spawn = (options) => spawn({ ...options, command: program });
  Object.assign(services.paths, { resources: folder });
  services.computer = new ComputerUse(services, { helper, platform: 'win32' });
  const call = toolsOf(services, mara);
  const given = { name: 'Bank PIN', description: 'The number pad of the bank.' };
  const record = () => call('computer.record_input', given);
  const enter = (text: string) => call('computer.enter_input', { secret: /secret:\/\/[\w-]+/.exec(text)?.[0] ?? '' });
  return { services, call, helper, screen, record, enter };
}

const one = { t: 0, d: 80, p: [[160, 130, 0]] };
const nine = { t: 400, d: 80, p: [[340, 310, 0]] };

test('the person records a PIN; the agent enters it without ever seeing it, and not on shuffled keys', async () => {
  const { services, helper, screen, record, enter, call } = await windowsPc(one, nine);
  const recorded = await record();
  expect(recorded.text).toContain("Stored the person's input as secret://");
  expect(recorded.text).toContain('computer.enter_input on');
  const pressed = () =>
    helper.calls.filter(({ op }) => op === 'path').map(({ args }) => (args as HandsArgs['path']).drag);

  const entered = await enter(recorded.text);
  expect(entered.text).toContain('Entered secret://');
  expect(pressed()).toEqual([
    [160, 130, 80],
    [340, 310, 80],
  ]);
  screen.nodes = keypad('987654321');
  expect((await enter(recorded.text)).text).toContain('a keypad that shuffles its keys');
  expect(pressed()).toHaveLength(2);

  const [{ id = '' } = {}] = services.secrets.list();
  expect((await call('computer.type', { text: `secret://${id}` })).text).toContain('is an input recording');
});

test('a PIN that would confirm a payment is entered only when the person has read the amount', async () => {
  const { services, screen, record, enter } = await windowsPc(one);
  services.settings.update({ security: { mode: 'trust', money: 'ask' } });
  const total: UiNode = {
    d: 1,
    p: 0,
    rid: 't',
    role: 'text',
    name: 'Total 20.00 €',
    rect: [110, 60, 200, 20],
    patterns: [],
  };
  screen.nodes = [...keypad(), total];
  const { text } = await record();
  const entered = enter(text);
  await expect.poll(() => services.security.requests()).toHaveLength(1);
  const [{ id, summary } = { id: '', summary: '' }] = services.security.requests();
  expect(summary).toContain('Total 20.00 €');
  services.security.answer(id, 'decline');
  expect((await entered).text).toContain('Nothing was touched.');
  expect(screen.pressed).toBe(0);
});

test.each([
  ['another window lies there', new OstrelError('conflict', 'x', { details: { covered: true } }), 'lay over', 'ready'],
  [
    'the person moves the mouse first',
    new OstrelError('conflict', 'x', { details: { humanActive: true } }),
    'Nothing was touched',
    'ready',
  ],
  ['the PC hangs', new OstrelError('timeout', 'x'), 'did not finish the step in time', 'check'],
])('when %s, the agent hears whether something was pressed', async (_name, error, text, status) => {
  const { services, helper, record, enter } = await windowsPc(one);
  const recorded = await record();
  helper.answers.path = () => {
    throw error;
  };
  expect((await enter(recorded.text)).text).toContain(text);
  const [{ id = '' } = {}] = services.secrets.list();
  expect((await services.secrets.inputLog(id)).status).toBe(status);
});

test('what went outside of the window is not stored', async () => {
  const { services, record } = await windowsPc({ t: 0, d: 80, p: [[400, 130, 0]] });
  expect((await record()).text).toContain('went outside the window');
  expect(services.secrets.list()).toEqual([]);
  expect(services.computer.recording).toBe(false);
});

test.each([
  ['{"result":"timeout"}\nlog\n{"result":"done","strokes":[{"t":1,"d":2,"p":[[1,2,3]]}]}\r\n', 'done', 1],
  ['{"result":"ok","strokes":7}', 'error', 0],
  ['', 'error', 0],
])('the last line of the recorder counts: %j', (said, result, strokes) => {
  const answer = readRecorderAnswer(said);
  expect([answer.result, answer.strokes.length]).toEqual([result, strokes]);
});
