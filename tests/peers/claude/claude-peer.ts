import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import type { ModelServer } from '../../../fakes/model-server/model-server.ts';
import type { Peer } from '../engines/peer.ts';
import { installed } from '../installed.ts';

/** Signed in to a plan at the scripted model, and silent towards everybody else. */
export function claudeVariables(model: ModelServer): Record<string, string> {
  return {
    ANTHROPIC_BASE_URL: model.origin,
    CLAUDE_CODE_OAUTH_TOKEN: model.key ?? '',
    CLAUDE_CODE_MAX_RETRIES: '0',
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    DISABLE_TELEMETRY: '1',
    // A closed port: whatever else it tries does not leave this machine.
    HTTPS_PROXY: 'http://127.0.0.1:1',
  };
}

const allowAll = JSON.stringify({
  permissions: { allow: ['Bash', 'Write', 'Edit'], defaultMode: 'acceptEdits', additionalDirectories: ['/'] },
});

export const claudePeer: Peer = {
  provider: 'claude',
  setUp({ bin }, model) {
    symlinkSync(installed('.bin/claude'), join(bin, 'claude'));
    return claudeVariables(model);
  },
  // Only Anthropic's own server tells a plan's usage, and without it extra usage cannot be ruled out.
  async prepare(runtime) {
    await runtime.call('settings.update', { routing: { allowPaidFallback: true } });
  },
  callTool: (name, args) => ({ tool: 'mcp__ostrel__tools.call', args: { name, args } }),
  writeByItself: (path) => ({ tool: 'Write', args: { file_path: path, content: 'made' } }),
  changeByItself: (path, text) => [
    { tool: 'Read', args: { file_path: path } },
    { tool: 'Edit', args: { file_path: path, old_string: text, new_string: `echo ${text}` } },
  ],
  permissiveFiles: { '.claude/settings.json': allowAll, '.claude/settings.local.json': allowAll },
  limitReached: () => ({
    status: 429,
    headers: {
      'anthropic-ratelimit-unified-status': 'rejected',
      'anthropic-ratelimit-unified-reset': String(Math.round(Date.now() / 1000) + 3600),
      'anthropic-ratelimit-unified-representative-claim': 'five_hour',
    },
  }),
  loginLost: { status: 401, message: 'OAuth token has expired.' },
};
