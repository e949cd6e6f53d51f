/*
 * Gives TypeScript the types of the esbuild and Vite script plugins.
 */
import type { Plugin as EsbuildPlugin } from 'esbuild'
import type { Plugin as VitePlugin } from 'vite'

export declare const pageScripts: EsbuildPlugin
export declare const pageScriptsOfTests: VitePlugin
