import { turnFlows } from '../engines/turn-flows.ts';
import { geminiPeer } from './gemini-peer.ts';

turnFlows(geminiPeer);
