interface SignInCommand {
  login: string[];
  logout?: string[];
  /** From another device the person either types a device code into the page, or pastes the page's code back. */
  away?: { args: string[]; paste?: boolean };
  /** The CLI signs in only by talking to the person. */
  terminal?: boolean;
  /** The CLI starts as an agent and would work on the folder it is started in. */
  ownFolder?: boolean;
}

const claudeLogin = ['auth', 'login', '--claudeai'];

export const signInCommands: Partial<Record<string, SignInCommand>> = {
  codex: { login: ['login'], logout: ['logout'], away: { args: ['login', '--device-auth'] } },
  claude: { login: claudeLogin, logout: ['auth', 'logout'], away: { args: claudeLogin, paste: true } },
  copilot: { login: [], terminal: true, ownFolder: true },
  'kimi-cli': { login: ['login'], terminal: true },
  'grok-cli': { login: ['login'], terminal: true },
};
