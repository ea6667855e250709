import type { DesktopServices } from '../platform/services.ts';

/** A test that asks for it opens nothing on the machine it runs on. */
export function quietServices(
  services: DesktopServices,
  { OSTREL_TEST_DATA, OSTREL_TEST_QUIET_SHELL }: NodeJS.ProcessEnv,
  log: (line: string) => void,
): DesktopServices {
  if (!OSTREL_TEST_DATA || OSTREL_TEST_QUIET_SHELL !== '1') return services;
  const open = async (target: string) => log(`not opened in a test: ${target}`);
  return { ...services, opener: { link: open, path: open } };
}
