import { z } from 'zod';
import { channel } from '../channel.ts';
import { Settings, SettingsPatch } from '../settings.ts';

export const settingsChannels = {
  'settings:get': channel(z.void(), Settings),
  'settings:set': channel(SettingsPatch, Settings),
};
