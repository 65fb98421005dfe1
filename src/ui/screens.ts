/** Every screen by its name. All but the cockpit are loaded when they are needed, or when the app has nothing to do. */
import { type ComponentType, createElement, lazy, useState } from 'react';
import { CockpitArea } from './cockpit/index.ts';
import { loadEmulator } from './cockpit/terminal/emulator.ts';
import { loadMarkdown } from './kit/index.ts';
import type { AppScreen } from './store/app.ts';

const loaders = {
  onboarding: async () => (await import('./onboarding/Onboarding.tsx')).Onboarding,
  squads: async () => (await import('./squads/SquadPicker.tsx')).SquadPicker,
  settings: async () => (await import('./settings/SettingsScreen.tsx')).SettingsScreen,
  marketplace: async () => (await import('./marketplace/Marketplace.tsx')).Marketplace,
  skills: async () => (await import('./skills/SkillsScreen.tsx')).SkillsScreen,
  plugins: async () => (await import('./plugins/PluginsScreen.tsx')).PluginsScreen,
  bots: async () => (await import('./bots/BotsScreen.tsx')).BotsScreen,
  evolution: async () => (await import('./evolution/EvolutionScreen.tsx')).EvolutionScreen,
  webSessions: async () => (await import('./webSessions/WebSessionsScreen.tsx')).WebSessionsScreen,
  pluginView: async () => (await import('./pluginView/PluginViewScreen.tsx')).PluginViewScreen,
  memory: async () => (await import('./memory/MemoryScreen.tsx')).MemoryScreen,
  home: async () => (await import('./home/HomeScreen.tsx')).HomeScreen,
  context: async () => (await import('./context/ContextScreen.tsx')).ContextScreen,
  subscriptions: async () => (await import('./subscriptions/SubscriptionsScreen.tsx')).SubscriptionsScreen,
} satisfies Partial<Record<AppScreen, () => Promise<ComponentType>>>;

const names = Object.keys(loaders) as (keyof typeof loaders)[];
const loaded = new Map<string, ComponentType>();

export const loadScreen = async (name: keyof typeof loaders): Promise<void> => {
  loaded.set(name, await loaders[name]());
};

/** React shows nothing for 0.3 s when it has to wait for a screen: so it only does when the screen is not there yet. */
const onDemand = (name: keyof typeof loaders): ComponentType => {
  const Late = lazy(async () => ({ default: await loaders[name]() }));
  return function Screen() {
    const [Current] = useState<ComponentType>(() => loaded.get(name) ?? Late);
    return createElement(Current);
  };
};

export const screens: Readonly<Record<AppScreen, ComponentType>> = {
  cockpit: CockpitArea,
  ...(Object.fromEntries(names.map((name) => [name, onDemand(name)])) as Record<keyof typeof loaders, ComponentType>),
};

export const preloadScreens = (): void => {
  for (const name of names) void loadScreen(name);
  void loadMarkdown();
  void loadEmulator();
};
