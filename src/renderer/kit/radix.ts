/** The parts that Radix exports without promising to keep them: an update that changes one is mended here alone. */
// biome-ignore lint/style/noRestrictedImports: the one file that may
import { FocusScope as Focus, Presence as Present } from 'radix-ui/internal';

/** Holds the focus inside its child. */
export const FocusScope = Focus.Root;

/** Leaves its child in the page until the animation of its leaving has ended. */
export const Presence = Present.Presence;
