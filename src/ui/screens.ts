/** Every screen by its name. All but the cockpit are loaded when they are needed, or when the app has nothing to do. */
import { type ComponentType, type LazyExoticComponent, lazy } from 'react';
import { CockpitArea } from './cockpit/index.ts';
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

const onDemand = (load: () => Promise<ComponentType>) => lazy(async () => ({ default: await load() }));

export const screens: Readonly<Record<AppScreen, ComponentType | LazyExoticComponent<ComponentType>>> = {
  cockpit: CockpitArea,
  ...(Object.fromEntries(Object.entries(loaders).map(([name, load]) => [name, onDemand(load)])) as Record<
    keyof typeof loaders,
    LazyExoticComponent<ComponentType>
  >),
};

export const preloadScreens = (): void => {
  for (const load of Object.values(loaders)) void load();
};
