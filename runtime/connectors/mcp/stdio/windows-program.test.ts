import { expect, test } from 'vitest';
import { programEnv } from './stdio-transport.ts';
import { windowsProgram } from './windows-program.ts';

const npmShim = String.raw`@ECHO off
IF EXIST "%dp0%\node.exe" (
  SET "_prog=%dp0%\node.exe"
) ELSE (
  SET "_prog=node"
)
endLocal & goto #_undefined_# 2>NUL || title %COMSPEC% & "%_prog%"  "%dp0%\node_modules\app\cli.js" %*`;

const disk: Record<string, string> = {
  'C:\\node\\node.exe': '',
  'C:\\npm\\app.cmd': npmShim,
  'C:\\npm\\node_modules\\app\\cli.js': '',
  'C:\\npm\\tool.cmd': '@"%~dp0\\bin\\tool.exe" %*',
  'C:\\npm\\bin\\tool.exe': '',
  'C:\\npm\\plain.bat': 'echo %*',
  'C:\\my\\own.exe': '',
};
const files = {
  changedAt: async (path: string) => (path in disk ? 1 : undefined),
  head: async (path: string) => disk[path] ?? '',
};

test.each([
  ['app', 'C:\\node\\node.exe', ['C:\\npm\\node_modules\\app\\cli.js', 'a & b']],
  ['tool', 'C:\\npm\\bin\\tool.exe', ['a & b']],
  ['own.exe', 'own.exe', ['a & b']],
  ['.\\own', 'C:\\my\\own.exe', ['a & b']],
])('on Windows %s starts %s', async (command, program, args) => {
  const pc = { env: { Path: 'C:\\node; C:\\npm' }, files };
  expect(await windowsProgram({ command, args: ['a & b'], cwd: 'C:\\my' }, pc)).toMatchObject({
    command: program,
    args,
  });
});

test('a batch file that names no program gets only arguments that cannot be commands', async () => {
  const start = (...args: string[]) =>
    windowsProgram({ command: 'plain', args }, { env: { PATH: 'C:\\npm', ComSpec: 'C:\\cmd.exe' }, files });
  expect(await start('--port=1')).toEqual({
    command: 'C:\\cmd.exe',
    args: ['/d', '/c', 'C:\\npm\\plain.bat', '--port=1'],
  });
  await expect(start('a&b')).rejects.toThrow('Windows script that cannot be started safely');
});

test('a variable of the app replaces the inherited one, on Windows whatever its case', () => {
  expect(programEnv({ PATH: 'own' }, { Path: 'C:\\', TEMP: 'C:\\t', KEY: 'k' }, 'win32')).toEqual({
    PATH: 'own',
    TEMP: 'C:\\t',
  });
});
