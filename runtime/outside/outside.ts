import { type Addresses, type Environment, readAddresses } from './addresses.ts';

/** The machine around the runtime. Programs, logins and keys are looked for here and nowhere else. */
export interface Outside {
  env: Environment;
  home: string;
  addresses: Addresses;
}

export function outsideOf(env: Environment, home: string): Outside {
  return { env, home, addresses: readAddresses(env) };
}
