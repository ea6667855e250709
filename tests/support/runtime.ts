import { onTestFinished } from 'vitest';
import { type RuntimeOptions, RuntimeProcess } from './runtime-process.ts';
import { tempFolder } from './temp-folder.ts';

/** The built runtime, on a fresh folder unless one is given; it is killed when the test ends. */
export async function launchRuntime(options: Partial<RuntimeOptions> = {}): Promise<RuntimeProcess> {
  const runtime = await RuntimeProcess.start({ ...options, data: options.data ?? tempFolder() });
  onTestFinished(async () => void (await runtime.stop('SIGKILL')));
  return runtime;
}

/** Kills the runtime without warning and starts it again on the same folder and port. */
export async function crashAndRestart(runtime: RuntimeProcess): Promise<RuntimeProcess> {
  await runtime.stop('SIGKILL');
  return launchRuntime({ data: runtime.data, port: runtime.port });
}
