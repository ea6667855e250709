// Carries messages between one chat of the company and WhatsApp, until it is stopped.
import { readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { Chat } from './chat.mjs';
import { messageText } from './message-text.mjs';
import { drawCode, openWhatsApp, phoneAddress } from './whatsapp.mjs';

const againMs = 3000;
const maxWaiting = 1000;
const maxHandled = 2000;
const maxBodyChars = 8000;
/** WhatsApp offers new codes for as long as nobody scans one. */
const maxPostedCodes = 6;

// What it writes gives access to the person's WhatsApp.
process.umask(0o077);
const folder = dirname(fileURLToPath(import.meta.url));
const startedAt = Date.now();
const digits = (text) => String(text).replace(/\D/g, '');
const cut = (text, max) => (text.length > max ? `${text.slice(0, max - 1).replace(/[\ud800-\udbff]$/, '')}…` : text);
const log = (...parts) => console.log(new Date().toISOString(), ...parts);

const config = JSON.parse(readFileSync(join(folder, 'config.json'), 'utf8'));
if (!config.conversationId || !config.token) throw new Error('config.json needs "conversationId" and "token".');
const allowed = (config.allowed ?? []).map(digits);
const replyTo = config.replyTo && String(config.replyTo);
const chat = new Chat(join(folder, '..', '..'), config);

/** Who gets the chat's messages. */
let target = replyTo && (replyTo.includes('@') ? replyTo : phoneAddress(digits(replyTo)));
let send;
/** While it reconnects, what the chat says waits. */
let isOpen = false;

async function connect() {
  try {
    send = await openWhatsApp(join(folder, 'auth'), { offersCode, opened, closed, received });
  } catch (error) {
    log('WhatsApp not opened', error.message);
    await sleep(againMs);
    void connect();
  }
}

let postedCodes = 0;

function opened() {
  postedCodes = 0;
  isOpen = true;
  log('WhatsApp connected');
  void sendWaiting();
}

async function closed(isLoggedOut) {
  isOpen = false;
  if (isLoggedOut) return log('WhatsApp closed', '(logged out – delete auth/ and start again to link anew)');
  log('WhatsApp closed', '(reconnecting)');
  await sleep(againMs);
  await connect();
}

async function offersCode(code) {
  try {
    const picture = await drawCode(code, 360);
    writeFileSync(join(folder, 'qr.png'), picture);
    if (postedCodes >= maxPostedCodes) return log('qr not posted', 'nobody scans it; the newest is in qr.png');
    postedCodes += 1;
    const [name, mime] = ['whatsapp-qr.png', 'image/png'];
    const { id } = await chat.call('files.upload', { name, mime, dataBase64: picture.toString('base64') });
    const body = 'Scan this in WhatsApp › Settings › Linked devices › Link a device.';
    const attachments = [{ fileId: id, name, mime, size: picture.length }];
    await chat.call('messages.send', { conversationId: chat.id, body, attachments });
  } catch (error) {
    log('qr not posted', error.message);
  }
}

/** What came from WhatsApp and is not in the chat yet, oldest first. */
const waiting = [];

function received({ id, address, own, participant, name, content }) {
  if (own || address === 'status@broadcast') return;
  const number = digits((participant || address).replace(/[:@].*/, ''));
  if (allowed.length > 0 && !allowed.includes(number)) return log('not allowed', number);
  const text = messageText(content);
  if (!text) return;
  if (waiting.length >= maxWaiting) return log('not posted', 'too many messages are waiting');
  const body = cut(text, maxBodyChars);
  const as = { key: number, name: cut((name ?? '').replace(/\s+/g, ' ').trim(), 200) || number };
  waiting.push({ address, line: { conversationId: chat.id, clientId: `wa:${id}`, body, as } });
  if (waiting.length === 1) void postWaiting();
}

async function postWaiting() {
  for (; waiting.length > 0; waiting.shift()) {
    const { address, line } = waiting[0];
    // Answers go to whoever wrote last, but to nobody whom the chat refuses.
    if ((await post(line)) && !replyTo) target = address;
  }
}

/** The company may be restarting, or takes no more messages in this minute. Then the line waits, and those behind it. */
async function post(line) {
  for (;;) {
    try {
      await chat.call('messages.send', line);
      return true;
    } catch (error) {
      log('not posted', error.message, error.retryAfterMs ? '(trying again)' : '');
      if (!error.retryAfterMs) return false;
      await sleep(error.retryAfterMs);
    }
  }
}

/** The lines of the chat that were sent, or were nobody's to get. */
const handled = new Set();
const names = new Map();

async function followChat() {
  for (;;) {
    try {
      for await (const { event, data } of chat.events()) {
        if (event === 'ready') for (const line of await recentLines()) await forward(line);
        if (event === 'message.created' || event === 'message.updated') await forward(data);
      }
    } catch (error) {
      log('events lost', error.message);
    }
    await sleep(againMs);
  }
}

/** What was said while nobody listened. */
function recentLines() {
  return chat.call('messages.list', { conversationId: chat.id });
}

/** Each line once: it is announced again whenever it changes, and those from before this start went out then. */
async function forward({ id, authorId, authorKind, author, createdAt, kind, state, silent, body }) {
  if (author?.name) names.set(authorId, author.name);
  if (authorKind === 'external' || authorKind === 'system' || state !== 'final' || silent) return;
  if ((kind !== 'text' && kind !== 'answer') || !body.trim() || createdAt < startedAt || handled.has(id)) return;
  handled.add(id);
  if (handled.size > maxHandled) handled.delete(handled.values().next().value);
  if (!target) return;
  if (unsent.length >= maxWaiting) return log('not sent', 'too many lines are waiting');
  const name = names.get(authorId);
  unsent.push({ address: target, text: name ? `${name}: ${body}` : body });
  await sendWaiting();
}

/** What the chat said and WhatsApp has not got yet, oldest first. */
const unsent = [];
let isSending = false;

async function sendWaiting() {
  if (isSending) return;
  isSending = true;
  while (isOpen && unsent.length > 0) {
    const { address, text } = unsent.shift();
    await send(address, text).catch((error) => log('not sent', error.message));
  }
  isSending = false;
}

void connect();
void followChat();
