// Takes what chats.connectExternal answers on standard input, so that the token is shown nowhere:
// ot call chats.connectExternal '{"conversationId":"<chat id>","name":"WhatsApp"}' | node save-config.mjs <chat id>
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const file = join(dirname(fileURLToPath(import.meta.url)), 'config.json');
const conversationId = process.argv[2];
const { token } = JSON.parse(readFileSync(0, 'utf8'));
if (!conversationId || !token) throw new Error('Name the chat id, and pipe in the answer of chats.connectExternal.');
const kept = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {};
process.umask(0o077);
writeFileSync(file, `${JSON.stringify({ ...kept, conversationId, token }, null, 2)}\n`);
console.log(`Saved in ${file}`);
