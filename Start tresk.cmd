@echo off
rem Starts tresk by a double click.
pushd "%~dp0"
where npm.cmd >nul 2>nul
if errorlevel 1 (
  echo Tresk needs Node.js: install it from https://nodejs.org, then double-click here again.
) else (
  call npm.cmd start
)
pause
