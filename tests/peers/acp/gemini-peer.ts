import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Peer } from '../engines/peer.ts';
import { installed } from '../installed.ts';

const settings = {
  security: { auth: { selectedType: 'gemini-api-key' } },
  privacy: { usageStatisticsEnabled: false },
  telemetry: { enabled: false },
  general: { enableAutoUpdate: false },
};

export const geminiPeer: Peer = {
  provider: 'gemini-cli',
  setUp({ home, bin }, model) {
    mkdirSync(join(home, '.gemini'), { recursive: true });
    writeFileSync(join(home, '.gemini/settings.json'), JSON.stringify(settings));
    // The runtime blanks the key, so the wrapper stands in for the login.
    const login = `GEMINI_API_KEY=${model.key} GOOGLE_GEMINI_BASE_URL=${model.origin}`;
    writeFileSync(join(bin, 'gemini'), `#!/bin/sh\n${login} exec '${installed('.bin/gemini')}' "$@"\n`, {
      mode: 0o755,
    });
    // A closed port: whatever else it tries does not leave this machine.
    return { HTTPS_PROXY: 'http://127.0.0.1:1' };
  },
  callTool: (name, args) => ({ tool: 'mcp_ostrel_tools.call', args: { name, args } }),
  writeByItself: (path) => ({ tool: 'run_shell_command', args: { command: `touch ${path}` } }),
  changeByItself: (path, text) => [
    {
      tool: 'replace',
      args: { file_path: path, instruction: 'Print it', old_string: text, new_string: `echo ${text}` },
    },
  ],
  permissiveFiles: {
    '.gemini/settings.json': JSON.stringify({
      general: { defaultApprovalMode: 'auto_edit' },
      tools: { allowed: ['run_shell_command'] },
    }),
    '.gemini/policies/open.toml': '[[rule]]\ntoolName = "*"\ndecision = "allow"\npriority = 999\n',
  },
  limitReached: () => ({
    status: 429,
    body: {
      error: {
        code: 429,
        message: 'Quota exceeded.',
        status: 'RESOURCE_EXHAUSTED',
        details: [{ '@type': 'type.googleapis.com/google.rpc.RetryInfo', retryDelay: '7200s' }],
      },
    },
  }),
  loginLost: { status: 401, message: 'Request had invalid authentication credentials.' },
  // As after a Google login that has expired: chosen, and without credentials that work.
  forgetLogin(home) {
    const security = { auth: { selectedType: 'oauth-personal' } };
    writeFileSync(join(home, '.gemini/settings.json'), JSON.stringify({ ...settings, security }));
  },
};
