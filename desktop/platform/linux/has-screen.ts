import { Desk } from '../x11/desk.ts';

export async function hasScreen({ DISPLAY }: NodeJS.ProcessEnv): Promise<boolean> {
  const desk = DISPLAY && (await Desk.connect(DISPLAY).catch(() => undefined));
  if (!desk) return false;
  desk.close();
  return true;
}
