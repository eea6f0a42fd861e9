/*
 * Holds the colours and light levels of the swarm scene for the dark and the light theme.
 * Components read the current palette through useScenePalette and ask its `role` function for an
 * agent's colour, so they needn't check the theme for that.
 */
import { createContext, useContext } from 'react';
import type { SwarmRole } from '../../../../common/swarms';
import type { ResolvedTheme } from '../../../state/theme';

/**
 * The Record type makes a new role a compile error until both tables have a colour for it.
 */
const ROLE_HEX: Record<SwarmRole, string> = {
  orchestrator: '#f0c674',
  researcher: '#8ec5ff',
  critic: '#f59e9e',
  ranker: '#c4a7ff',
  synthesizer: '#7ee2c4',
  verifier: '#3ecf8e',
  engineer: '#f7a86b',
  integrator: '#f7d56b',
};

const ROLE_HEX_LIGHT: Record<SwarmRole, string> = {
  orchestrator: '#c48a12',
  researcher: '#2f7fd1',
  critic: '#d4525a',
  ranker: '#7c5cd6',
  synthesizer: '#159b77',
  verifier: '#17a34a',
  engineer: '#dd6f24',
  integrator: '#b8930a',
};

export const roleHex = (role: SwarmRole, theme: ResolvedTheme = 'dark'): string =>
  (theme === 'light' ? ROLE_HEX_LIGHT : ROLE_HEX)[role];

/**
 * The cast widens `theme`; without it the type derived below would accept 'dark' alone and reject
 * the light palette.
 */
const DARK = {
  theme: 'dark' as ResolvedTheme,
  role: (role: SwarmRole) => roleHex(role, 'dark'),
  background: '#0b0d12',
  ambient: 0.72,
  hemiSky: '#c9d6ea',
  hemiGround: '#12141a',
  gridMain: '#1a1e27',
  gridSub: '#12151c',
  text: '#f2f2f2',
  textMuted: '#9aa4b5',
  textDim: '#8a8a8a',
  neutral: '#9aa4b5',
  workActive: '#8ec5ff',
  eyes: '#0d1118',
  shadow: '#000000',
  shadowOpacity: 0.32,
  spawnCable: '#f0c674',
  error: '#f07070',
};

export type ScenePalette = typeof DARK;

export const SCENE_PALETTES: Record<ResolvedTheme, ScenePalette> = {
  dark: DARK,
  light: {
    theme: 'light',
    role: (role) => roleHex(role, 'light'),
    background: '#f3f5f9',
    ambient: 0.95,
    hemiSky: '#ffffff',
    hemiGround: '#cfd7e3',
    gridMain: '#d6dce6',
    gridSub: '#e6eaf0',
    text: '#18181b',
    textMuted: '#52525b',
    textDim: '#a1a1aa',
    neutral: '#71717a',
    workActive: '#2563eb',
    eyes: '#1f2430',
    shadow: '#1e293b',
    shadowOpacity: 0.14,
    spawnCable: '#c48a12',
    error: '#dc2626',
  },
};

/**
 * Without a provider above it, a component gets the dark palette.
 */
export const ScenePaletteContext = createContext(DARK);
export const useScenePalette = (): ScenePalette => useContext(ScenePaletteContext);
