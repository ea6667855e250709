// All that the bridge needs of WhatsApp and of QR codes. Whoever takes other libraries changes this file alone.
import {
  DisconnectReason,
  makeWASocket,
  normalizeMessageContent,
  useMultiFileAuthState,
} from '@whiskeysockets/baileys';
import { toBuffer } from 'qrcode';

const nothing = () => {};
const silent = { level: 'silent', trace: nothing, debug: nothing, info: nothing, warn: nothing, error: nothing };
silent.child = () => silent;

/**
 * Connects as a linked device whose credentials are kept in `folder`, and gives the function that sends a text.
 * `received` gets { id, address, own, participant, name, content } of each new message.
 */
export async function openWhatsApp(folder, { offersCode, opened, closed, received }) {
  const { state, saveCreds } = await useMultiFileAuthState(folder);
  const socket = makeWASocket({ auth: state, logger: silent });
  socket.ev.on('creds.update', saveCreds);
  socket.ev.on('connection.update', ({ qr, connection, lastDisconnect }) => {
    if (qr) offersCode(qr);
    if (connection === 'open') opened();
    if (connection === 'close') closed(lastDisconnect?.error?.output?.statusCode === DisconnectReason.loggedOut);
  });
  socket.ev.on('messages.upsert', ({ type, messages }) => {
    if (type !== 'notify') return;
    for (const { key, pushName, message } of messages) {
      const { id, remoteJid: address, fromMe: own, participant } = key;
      received({ id, address, own, participant, name: pushName, content: normalizeMessageContent(message) });
    }
  });
  return (address, text) => socket.sendMessage(address, { text });
}

export function phoneAddress(number) {
  return `${number}@s.whatsapp.net`;
}

/** The code as a PNG. */
export function drawCode(text, width) {
  return toBuffer(text, { width });
}
