import { expect, test } from 'vitest';
import { childEnv } from './child-env.ts';

test("defaults fill what is unset; Windows also gets Codex's ripgrep and PowerShell 7, once", () => {
  const others = { PYTHONUNBUFFERED: '1', POWERSHELL_TELEMETRY_OPTOUT: '1' };
  expect(childEnv({ PYTHONUTF8: '0' }, 'linux')).toEqual({ PYTHONUTF8: '0', ...others });

  const [codex, pwsh] = ['L:\\OpenAI\\Codex\\bin', 'L:\\Microsoft\\powershell'];
  const times = new Map(
    [`${codex}\\old\\rg.exe`, `${codex}\\new\\rg.exe`, `${pwsh}\\pwsh.exe`].map((f, at) => [f, at]),
  );
  const disk = { changedAt: (path: string) => times.get(path), names: () => ['old', 'new', 'bare'] };
  const given = { Path: 'C:\\a;;', LOCALAPPDATA: 'L:\\', pythonutf8: '0' };
  const env = childEnv(given, 'win32', undefined, disk);
  expect(env).toEqual({ ...given, ...others, Path: `C:\\a;${codex}\\new;${pwsh}` });
  expect(childEnv(env, 'win32', undefined, disk)).toEqual(env);
  expect(childEnv(given, 'win32', `${codex}\\old\\codex.exe`, disk).Path).toContain('\\old;');
});
