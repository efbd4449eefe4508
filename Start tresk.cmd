@echo off
rem Starts tresk by a double click.
pushd "%~dp0"
if not exist package.json (
  echo Unpack the whole ZIP first: right-click it and choose "Extract All". Then double-click here in the new folder.
  pause
  exit /b
)
where npm.cmd >nul 2>nul
if errorlevel 1 (
  echo Tresk needs Node.js: install it from https://nodejs.org, then double-click here again.
) else (
  call npm.cmd start
)
pause
